import { useId } from "react";
import { Switch } from "../../ui/switch.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";

interface SwitchRowProps {
  title: string;
  description: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
}

export function SwitchRow({ title, description, checked, onChange, disabled }: SwitchRowProps) {
  const id = useId();
  return (
    <SettingsRow
      title={<label htmlFor={id}>{title}</label>}
      description={<span id={`${id}-hint`}>{description}</span>}
      control={
        <Switch
          id={id}
          aria-describedby={`${id}-hint`}
          checked={checked}
          disabled={disabled}
          onCheckedChange={onChange}
        />
      }
    />
  );
}
