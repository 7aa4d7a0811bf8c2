import type { ReactNode } from "react";
import { Card } from "../../ui/card.tsx";
import { classNames } from "../../ui/class-names.ts";
import { CardHeading, DescriptionText } from "./texts.tsx";

interface SettingsCardProps {
  title?: ReactNode;
  description?: ReactNode;
  icon?: ReactNode;
  /** Stands at the header's right. */
  status?: ReactNode;
  children?: ReactNode;
  className?: string;
}

export function SettingsCard({
  title,
  description,
  icon,
  status,
  children,
  className,
}: SettingsCardProps) {
  const hasHeader = Boolean(title || description || status);
  return (
    <section>
      <Card className={classNames("grid gap-5 p-5", className)}>
        {hasHeader && (
          <header className="flex items-start gap-3">
            {icon}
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
