import type { ReactNode } from "react";

interface SettingsSectionPanelProps {
  isActive: boolean;
  id: string;
  children: ReactNode;
}

/** A settings page that stays mounted while another one shows. */
export function SettingsSectionPanel({ isActive, id, children }: SettingsSectionPanelProps) {
  return (
    <section id={id} hidden={!isActive}>
      <div className="grid gap-6">{children}</div>
    </section>
  );
}
