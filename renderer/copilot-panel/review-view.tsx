import { clsx } from "clsx";
import { ContextPicker } from "./context/context-picker.tsx";
import { isCapturing } from "./context/screenshot-selection.ts";
import { CopilotComposer } from "./conversation/composer.tsx";
import { reviewInput } from "./conversation/question-inputs.ts";
import { handleSubmit } from "./conversation/submit-question.ts";
import { READING_COLUMN } from "./reading-column.ts";
import { patch, useCopilotPanelStore } from "./tabs/copilot-panel-store.ts";

/** The first question of a conversation. */
export function CopilotReviewView({ hidden }: { hidden: boolean }) {
  const transcriptInput = useCopilotPanelStore((panel) => panel.transcriptInput);
  const tabId = useCopilotPanelStore((panel) => panel.activeTabId);
  const isCapturingContext = useCopilotPanelStore(isCapturing);
  return (
    <div hidden={hidden} className={clsx(READING_COLUMN, "flex flex-1 flex-col gap-2 p-3")}>
      <p className="m-auto text-muted-foreground text-sm">What would you like to know?</p>
      {!hidden && <ContextPicker key={tabId} />}
      <CopilotComposer
        inputRef={reviewInput}
        label="Question"
        value={transcriptInput}
        placeholder="Ask anything..."
        submitDisabled={isCapturingContext}
        onChange={(text) => patch({ transcriptInput: text })}
        onSubmit={() => handleSubmit(transcriptInput, false)}
      />
    </div>
  );
}
