/*
 * Arranges a settings view as a header, a body and an optional footer, one below the other. The
 * header's action and the children are placed as they come, while the description and the footer
 * get their wrappers only when they are given.
 */
import type { ReactNode } from "react";
import { DescriptionText, SectionHeading } from "./texts.tsx";

export interface SettingsPageProps {
  title: ReactNode;
  description?: ReactNode;
  headerAction?: ReactNode;
  children: ReactNode;
  footer?: ReactNode;
}

export function SettingsPage({
  title,
  description,
  headerAction,
  children,
  footer,
}: SettingsPageProps) {
  return (
    <div className="flex flex-col gap-6">
      <header className="flex items-start justify-between gap-4">
        <div className="grid gap-1">
          <SectionHeading>{title}</SectionHeading>
          {description && <DescriptionText>{description}</DescriptionText>}
        </div>
        {headerAction}
      </header>
      <div className="grid gap-6">{children}</div>
      {footer && <footer className="flex items-center gap-3">{footer}</footer>}
    </div>
  );
}
