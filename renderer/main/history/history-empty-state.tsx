import type { LucideIcon } from "lucide-react";
import { CardHeading, DescriptionText } from "../layout/texts.tsx";

interface HistoryEmptyStateProps {
  icon: LucideIcon;
  title: string;
  description: string;
}

export function HistoryEmptyState({ icon: Icon, title, description }: HistoryEmptyStateProps) {
  return (
    <div className="grid justify-items-center gap-1 rounded-xl border border-dashed px-6 py-10 text-center">
      <span className="mb-2 grid size-10 place-content-center rounded-full bg-secondary text-muted-foreground">
        <Icon className="size-5" />
      </span>
      <CardHeading>{title}</CardHeading>
      <DescriptionText className="max-w-sm text-balance">{description}</DescriptionText>
    </div>
  );
}
