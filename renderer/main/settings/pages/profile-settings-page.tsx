import type { UserContext } from "../../../../src/shared/settings/app-config.ts";
import { Field } from "../../../ui/field.tsx";
import { Textarea } from "../../../ui/textarea.tsx";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { findLongText } from "../text-limits.ts";
import { useSettingsSection } from "../use-settings-section.ts";

const FIELDS: readonly {
  name: keyof UserContext;
  label: string;
  description: string;
  placeholder: string;
}[] = [
  {
    name: "background",
    label: "About you",
    description: "Your role, background, and anything that gives Tovrin context",
    placeholder: "e.g., Product manager at a SaaS company, focused on enterprise sales",
  },
  {
    name: "writingStyle",
    label: "Writing style",
    description: "How you want your output to sound",
    placeholder: "e.g., Concise and direct, British English",
  },
];

export function ProfileSettingsPage(page: ResettablePageProps) {
  const { draft, change } = useSettingsSection("profile");
  return (
    <ResettablePage
      {...page}
      id="user-context"
      title="Profile"
      description="Tailor Tovrin to know and sound more like you"
    >
      {FIELDS.map(({ name, placeholder, ...field }) => {
        const id = `user-context-${name}`;
        const error = findLongText(draft[name]);
        return (
          <Field key={name} htmlFor={id} {...field} error={error}>
            <Textarea
              id={id}
              rows={5}
              placeholder={placeholder}
              aria-describedby={`${id}-hint`}
              aria-invalid={error !== ""}
              value={draft[name]}
              onChange={({ target }) => change({ [name]: target.value })}
            />
          </Field>
        );
      })}
    </ResettablePage>
  );
}
