/*
 * Frames one demo: a header row with the title on the left and an optional status pushed to the
 * right, then the caller's children stacked below it.
 */
import type { ReactNode } from "react";
import { Card } from "../../../ui/card.tsx";

interface DemoCardProps {
  title: ReactNode;
  status?: ReactNode;
  children: ReactNode;
}

export function DemoCard({ title, status, children }: DemoCardProps) {
  return (
    <Card className="flex min-w-0 flex-col gap-3 p-4 text-xs leading-relaxed">
      <header className="flex h-7 items-center gap-2">
        <span className="flex min-w-0 items-center gap-2 font-medium text-sm">{title}</span>
        <span className="ml-auto truncate text-muted-foreground">{status}</span>
      </header>
      {children}
    </Card>
  );
}
