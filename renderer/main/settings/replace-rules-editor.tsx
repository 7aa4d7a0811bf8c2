import { ChevronDown, Plus, Trash2 } from "lucide-react";
import { memo, type RefObject, useRef } from "react";
import { isPattern } from "../../../src/shared/settings/whole-words.ts";
import { Button } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "../../ui/collapsible.tsx";
import { Input } from "../../ui/input.tsx";
import { NativeSelect } from "../../ui/native-select.tsx";
import { IconActionButton } from "../layout/icon-action-button.tsx";
import { StatusLine } from "../layout/status-line.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import type { CleanupEditorRow } from "./sections/cleanup-section.ts";
import { useSettingsUiStore } from "./settings-ui-store.ts";
import { findRuleFaults, findRulesSurplus, ruleFieldId } from "./text-limits.ts";
import { changeSettings } from "./use-settings-section.ts";

const NEW_RULE: CleanupEditorRow = { pattern: "", replace: "", flags: "g", wholeWord: false };
const FLAG_LABELS: Record<CleanupEditorRow["flags"], string> = {
  g: "All matches",
  gi: "All, ignore case",
  gip: "All, preserve case",
};
const COLUMNS = "sm:grid-cols-[1.3fr_1fr_5rem_11.5rem_2rem]";

const getRules = () => useSettingsUiStore.getState().cleanupSettings.replaceRules;
const setRules = (replaceRules: CleanupEditorRow[]) => changeSettings("cleanup", { replaceRules });

interface RuleRowProps {
  rule: CleanupEditorRow;
  index: number;
  addButton: RefObject<HTMLButtonElement | null>;
}

/** Drawn anew only when its own rule changes: there may be a hundred around the one being typed. */
const RuleRow = memo(function RuleRow({ rule, index, addButton }: RuleRowProps) {
  const onChange = (changes: Partial<CleanupEditorRow>) =>
    setRules(getRules().with(index, { ...rule, ...changes }));
  const onDelete = () => {
    const rules = getRules();
    // The next rule moves up under the pointer and the focus; the last one has none.
    if (index === rules.length - 1) addButton.current?.focus();
    setRules(rules.toSpliced(index, 1));
  };
  const faults = findRuleFaults(rule);
  // A pattern that is none is passed over in every dictation, without a word.
  const nonsense = isPattern(rule.pattern)
    ? ""
    : "This matches nothing. Put a \\ before each + * ? ( ) [ ] that means itself.";
  const message = faults.pattern || faults.replace || nonsense;
  return (
    <li className={`grid items-center gap-2 py-2 ${COLUMNS}`}>
      <Input
        id={ruleFieldId(index, "pattern")}
        aria-label="Pattern"
        placeholder="text or regex"
        title="Type text or regex. You can also enter – or — directly."
        className="font-mono"
        aria-invalid={Boolean(faults.pattern || nonsense)}
        value={rule.pattern}
        onChange={({ target }) => onChange({ pattern: target.value })}
      />
      <Input
        id={ruleFieldId(index, "replace")}
        aria-label="Replace with"
        placeholder="replacement"
        aria-invalid={faults.replace !== ""}
        value={rule.replace}
        onChange={({ target }) => onChange({ replace: target.value })}
      />
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is a button of the kit */}
      <label
        className="flex items-center gap-2 text-sm sm:justify-center"
        title="Matches whole words only: the pattern gets the word boundary \b on both sides."
      >
        <Checkbox
          checked={rule.wholeWord}
          onCheckedChange={(checked) => onChange({ wholeWord: checked === true })}
        />
        <span className="sm:sr-only">Whole word</span>
      </label>
      <NativeSelect
        aria-label="Flags"
        value={rule.flags}
        onChange={({ target }) => onChange({ flags: target.value as CleanupEditorRow["flags"] })}
      >
        {Object.entries(FLAG_LABELS).map(([flags, label]) => (
          <option key={flags} value={flags}>
            {label}
          </option>
        ))}
      </NativeSelect>
      <IconActionButton
        variant="ghost"
        aria-label="Delete rule"
        tooltip="Delete rule"
        onClick={onDelete}
      >
        <Trash2 />
      </IconActionButton>
      {message && (
        <p role="status" className="col-span-full text-destructive text-sm">
          {message}
        </p>
      )}
    </li>
  );
});

export function ReplaceRulesEditor() {
  const rules = useSettingsUiStore((store) => store.cleanupSettings.replaceRules);
  const isOpen = useSettingsUiStore((store) => store.cleanupRulesExpanded);
  const list = useRef<HTMLUListElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const setOpen = (cleanupRulesExpanded: boolean) =>
    useSettingsUiStore.setState({ cleanupRulesExpanded });
  return (
    <Collapsible open={isOpen} onOpenChange={setOpen} className="grid gap-3">
      <CollapsibleTrigger asChild>
        <Button variant="outline" className="group w-full justify-between">
          {`Replace rules (${rules.length.toLocaleString()})`}
          <span className="flex items-center gap-2 text-muted-foreground">
            View and edit
            <ChevronDown className="size-4 transition-transform group-data-[state=open]:rotate-180" />
          </span>
        </Button>
      </CollapsibleTrigger>
      <CollapsibleContent className="grid gap-3">
        <div className="max-h-[360px] scroll-pt-8 overflow-y-auto">
          {rules.length > 0 && (
            <div
              aria-hidden
              className={`sticky top-0 z-1 hidden gap-2 bg-card py-1 text-muted-foreground text-xs sm:grid ${COLUMNS}`}
            >
              <span>Pattern</span>
              <span>Replace with</span>
              <span className="text-center">Whole word</span>
              <span>Flags</span>
              <span className="sr-only">Delete</span>
            </div>
          )}
          <ul ref={list}>
            {rules.map((rule, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: rules have no name but their place
              <RuleRow key={index} rule={rule} index={index} addButton={addButton} />
            ))}
          </ul>
          {rules.length === 0 && <DescriptionText>No replace rules yet</DescriptionText>}
        </div>
        <StatusLine message={findRulesSurplus(rules)} isError />
        <Button
          id="cleanup-add-rule"
          ref={addButton}
          variant="outline"
          size="sm"
          className="justify-self-start"
          onClick={() => {
            setRules([...rules, NEW_RULE]);
            // Below a long list the new rule would not even be seen.
            requestAnimationFrame(() =>
              list.current?.lastElementChild?.querySelector("input")?.focus(),
            );
          }}
        >
          <Plus className="size-4" />
          Add rule
        </Button>
      </CollapsibleContent>
    </Collapsible>
  );
}
