import { RadioGroup, RadioGroupItem } from "../../ui/radio-group.tsx";
import { SettingsCheckboxRow } from "../layout/settings-checkbox-row.tsx";

export interface Choice<Value extends string> {
  value: Value;
  title: string;
  description: string;
}

interface ChoiceRowsProps<Value extends string> {
  /** Begins the id of each choice. */
  name: string;
  label: string;
  value: Value;
  choices: readonly Choice<Value>[];
  onChange: (value: Value) => void;
}

/** One of a few, each with a line about what it means. */
export function ChoiceRows<Value extends string>(props: ChoiceRowsProps<Value>) {
  const { name, label, value, choices, onChange } = props;
  return (
    <RadioGroup
      name={name}
      aria-label={label}
      value={value}
      onValueChange={(next) => onChange(next as Value)}
    >
      {choices.map((choice) => {
        const id = `${name}-${choice.value}`;
        return (
          <SettingsCheckboxRow
            key={id}
            htmlFor={id}
            title={choice.title}
            description={choice.description}
            control={<RadioGroupItem id={id} value={choice.value} />}
          />
        );
      })}
    </RadioGroup>
  );
}
