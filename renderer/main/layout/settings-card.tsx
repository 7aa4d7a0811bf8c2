/*
 * Frames settings in a card with an optional header and body. Parts that are missing get no
 * wrapper, so they leave no empty grid cell and no stray gap.
 */
import type { ReactNode } from "react";
import { Card } from "../../ui/card.tsx";
import { CardHeading, DescriptionText } from "./texts.tsx";

interface SettingsCardProps {
  title?: ReactNode;
  description?: ReactNode;
  /** Stands at the header's right. */
  status?: ReactNode;
  children?: ReactNode;
}

export function SettingsCard({ title, description, status, children }: SettingsCardProps) {
  // A status alone is enough for a header: the text column is then empty but still takes the free
  // width, which keeps the status at the right.
  const hasHeader = Boolean(title || description || status);
  return (
    <section>
      <Card className="grid gap-5 p-5">
        {hasHeader && (
          <header className="flex items-start gap-3">
            <div className="grid min-w-0 flex-1 gap-1">
              {title && <CardHeading>{title}</CardHeading>}
              {description && <DescriptionText>{description}</DescriptionText>}
            </div>
            {status}
          </header>
        )}
        {children && <div className="grid gap-6">{children}</div>}
      </Card>
    </section>
  );
}
