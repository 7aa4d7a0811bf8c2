import { clsx } from "clsx";
import { Check, Copy, Plus, RefreshCw, TriangleAlert } from "lucide-react";
import { type ComponentProps, type ReactNode, useEffect, useState } from "react";
import { useShallow } from "zustand/shallow";
import { MAX_SCREENSHOTS } from "../../../src/shared/copilot/panel-payloads.ts";
import { isOwnAppWindow } from "../../../src/shared/copilot/window-identity.ts";
import { Button } from "../../ui/button.tsx";
import { FOCUS_RING } from "../../ui/focus-ring.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/popover.tsx";
import { focusInputWhenIdle } from "../conversation/question-inputs.ts";
import { IconButton } from "../icon-button.tsx";
import { useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import {
  ScreenshotChip,
  SelectedTextChip,
  SourceIcon,
  SuggestedSourceChip,
  TextGlyph,
} from "./context-chips.tsx";
import {
  findScreenshotOf,
  findSuggestedSource,
  isContextChanged,
  listPickerSources,
} from "./picker-sources.ts";
import {
  addScreenshotBySourceId,
  isCapturing,
  refreshAllScreenshots,
  refreshScreenshotBySourceId,
  removeScreenshotBySourceId,
  resetContextSelection,
} from "./screenshot-selection.ts";
import { captureSelectionOf, switchSelectedText } from "./selected-text-switch.ts";
import {
  describeSelectedTextContext,
  describeWindow,
  getSourceLabel,
  getSourceSubtitle,
} from "./source-labels.ts";
import { onPickerClose, onPickerOpen } from "./source-probing.ts";

/** The open tab's context, without what changes while an answer streams in. */
function useContextFields() {
  return useCopilotPanelStore(
    useShallow((panel) => ({
      screenshots: panel.screenshots,
      defaultScreenshots: panel.defaultScreenshots,
      availableScreenshotSources: panel.availableScreenshotSources,
      windowInfo: panel.windowInfo,
      selectedTextContext: panel.selectedTextContext,
      suppressedSelectedTextContext: panel.suppressedSelectedTextContext,
      activeSourceSuggestionId: panel.activeSourceSuggestionId,
      sourceCaptureErrorSourceId: panel.sourceCaptureErrorSourceId,
      sourceCaptureErrorMessage: panel.sourceCaptureErrorMessage,
      sourceValidationById: panel.sourceValidationById,
      screenshotRefreshSourceIds: panel.screenshotRefreshSourceIds,
      screenshotRefreshErrorBySourceId: panel.screenshotRefreshErrorBySourceId,
      isLocked: panel.isSubmitting || isCapturing(panel),
    })),
  );
}

type ContextFields = ReturnType<typeof useContextFields>;

function PickerCheckbox({ ticked, disabled }: { ticked: boolean; disabled: boolean }) {
  return (
    <span
      aria-hidden
      className={clsx(
        "grid size-4 shrink-0 place-content-center rounded border border-control",
        ticked && "border-primary bg-primary text-primary-foreground",
        disabled && "opacity-50",
      )}
    >
      {ticked && <Check className="size-3" strokeWidth={3} />}
    </span>
  );
}

interface PickerRowProps
  extends Pick<ComponentProps<"button">, "disabled" | "children" | "onClick"> {
  /** Undefined for a row that does something instead of being on or off. */
  ticked?: boolean;
  glyph: ReactNode;
  label: string;
  detail: string;
}

function PickerRow({ ticked, glyph, label, detail, disabled, children, onClick }: PickerRowProps) {
  return (
    <button
      type="button"
      aria-pressed={ticked}
      // Not "disabled": a press locks the list for a moment, and the keys would be gone from it.
      aria-disabled={disabled}
      onClick={disabled ? undefined : onClick}
      className={clsx(
        FOCUS_RING,
        "flex w-full items-center gap-2 rounded-md px-2 py-1.5 text-left transition-colors hover:bg-accent aria-disabled:pointer-events-none aria-disabled:text-muted-foreground",
      )}
    >
      {ticked !== undefined && <PickerCheckbox ticked={ticked} disabled={disabled === true} />}
      {glyph}
      <span className="grid min-w-0 flex-1">
        <span className="truncate">{label}</span>
        {/* A window's title may be cut, not the sentence about what a press does. */}
        <span className={clsx("text-muted-foreground text-xs", ticked !== undefined && "truncate")}>
          {detail}
        </span>
      </span>
      {children}
    </button>
  );
}

function SelectedTextRows({ context }: { context: ContextFields }) {
  const [isCapturingText, setIsCapturingText] = useState(false);
  const { selectedTextContext, suppressedSelectedTextContext, windowInfo, isLocked } = context;
  const known = selectedTextContext ?? suppressedSelectedTextContext;
  const target = windowInfo?.hwnd && !isOwnAppWindow(windowInfo) ? windowInfo : null;
  const captureSelection = async () => {
    setIsCapturingText(true);
    await captureSelectionOf(target?.hwnd ?? "");
    setIsCapturingText(false);
  };
  if (!known && !target) return null;
  const text = known && describeSelectedTextContext(known);
  return (
    <div className="border-b p-1">
      {text && (
        <PickerRow
          ticked={selectedTextContext !== null}
          disabled={isLocked}
          glyph={<TextGlyph />}
          label={`Selected text · ${text.source}`}
          detail={text.pickerPreview}
          onClick={switchSelectedText}
        />
      )}
      {target && (
        <PickerRow
          disabled={isLocked || isCapturingText}
          glyph={
            isCapturingText ? (
              <RefreshCw className="size-4 shrink-0 motion-safe:animate-spin" />
            ) : (
              <Copy className="size-4 shrink-0 text-muted-foreground" />
            )
          }
          label={`Capture selection · ${describeWindow(target, "source app")}`}
          detail="Copies once, then restores your clipboard."
          onClick={captureSelection}
        />
      )}
    </div>
  );
}

function SourceRows({ context }: { context: ContextFields }) {
  const sources = listPickerSources(context);
  const isFull = context.screenshots.length >= MAX_SCREENSHOTS;
  if (sources.length === 0) {
    return (
      <p className="px-3 py-4 text-muted-foreground">No window or screen sources available.</p>
    );
  }
  return (
    <div className="p-1">
      {sources.map((source) => {
        const screenshot = findScreenshotOf(source, context.screenshots);
        const failure =
          source.sourceId === context.sourceCaptureErrorSourceId &&
          context.sourceCaptureErrorMessage;
        return (
          <PickerRow
            key={source.sourceId}
            ticked={!!screenshot}
            disabled={context.isLocked || (isFull && !screenshot)}
            glyph={<SourceIcon source={source} />}
            label={getSourceLabel(source)}
            detail={getSourceSubtitle(source)}
            onClick={() =>
              screenshot
                ? removeScreenshotBySourceId(screenshot.sourceId)
                : addScreenshotBySourceId(source.sourceId)
            }
          >
            {failure && (
              <span title={failure}>
                <TriangleAlert
                  role="img"
                  aria-label={failure}
                  className="size-4 text-destructive"
                />
              </span>
            )}
          </PickerRow>
        );
      })}
    </div>
  );
}

function PickerFooter({ context }: { context: ContextFields }) {
  const { screenshots, screenshotRefreshSourceIds, isLocked } = context;
  const canReset = !isLocked && isContextChanged(context);
  return (
    <div className="flex items-center gap-1 border-t py-1.5 pr-1.5 pl-3 text-muted-foreground text-xs tabular-nums">
      <span className="mr-auto">
        {screenshots.length}/{MAX_SCREENSHOTS} screenshots selected
      </span>
      {screenshots.length > 1 && (
        <IconButton
          name="Refresh all screenshots"
          outOfUse={isLocked}
          onClick={refreshAllScreenshots}
        >
          <RefreshCw
            className={clsx(
              "size-3.5!",
              screenshotRefreshSourceIds.length > 0 && "motion-safe:animate-spin",
            )}
          />
        </IconButton>
      )}
      <Button
        variant="ghost"
        size="sm"
        className="h-7 px-2"
        outOfUse={!canReset}
        onClick={resetContextSelection}
      >
        Reset
      </Button>
    </div>
  );
}

/** With a chip that goes away, the keys would be gone too. */
const thenWriteOn = (act: () => unknown) => async () => {
  await act();
  focusInputWhenIdle();
};

/** One row above the question input: what goes with the next question, and more to choose from. */
export function ContextPicker() {
  const context = useContextFields();
  const [isOpen, setIsOpen] = useState(false);
  const { screenshots, selectedTextContext, isLocked } = context;
  const suggestion = findSuggestedSource(context);

  // Verdicts on the windows hold for one opening.
  useEffect(() => {
    if (isOpen) void onPickerOpen();
    else onPickerClose();
  }, [isOpen]);
  useEffect(() => onPickerClose, []);

  return (
    <div className="flex h-7 items-center gap-1">
      <div
        // The wheel of a mouse turns one way only.
        onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
        className="-m-1 flex min-w-0 flex-1 gap-1 overflow-x-auto p-1 [scrollbar-width:none]"
      >
        {screenshots.map((screenshot) => (
          <ScreenshotChip
            // Two pictures of one window can share their id.
            key={`${screenshot.sourceId} ${screenshot.capturedAtMs}`}
            screenshot={screenshot}
            disabled={isLocked}
            refreshing={context.screenshotRefreshSourceIds.includes(screenshot.sourceId)}
            errorMessage={context.screenshotRefreshErrorBySourceId[screenshot.sourceId] ?? ""}
            onRefresh={() => refreshScreenshotBySourceId(screenshot.sourceId)}
            onRemove={thenWriteOn(() => removeScreenshotBySourceId(screenshot.sourceId))}
          />
        ))}
        {selectedTextContext && (
          <SelectedTextChip
            selectedText={selectedTextContext}
            disabled={isLocked}
            onRemove={thenWriteOn(switchSelectedText)}
          />
        )}
        {suggestion && (
          <SuggestedSourceChip
            source={suggestion}
            disabled={isLocked || screenshots.length >= MAX_SCREENSHOTS}
            onAdd={thenWriteOn(() => addScreenshotBySourceId(suggestion.sourceId))}
          />
        )}
      </div>
      <Popover open={isOpen} onOpenChange={setIsOpen}>
        <PopoverTrigger asChild>
          <IconButton name="Add context" disabled={isLocked}>
            <Plus />
          </IconButton>
        </PopoverTrigger>
        <PopoverContent
          side="top"
          align="start"
          sideOffset={8}
          collisionPadding={8}
          aria-label="Add context"
          className="flex max-h-(--radix-popover-content-available-height) w-[min(280px,calc(100vw-16px))] flex-col p-0"
        >
          <div className="border-b px-3 py-2">
            <h2 className="font-medium">Add context</h2>
            <p className="text-muted-foreground text-xs">
              Choose selected text, windows, or screens to include.
            </p>
          </div>
          <div className="max-h-60 min-h-0 overflow-y-auto">
            <SelectedTextRows context={context} />
            <SourceRows context={context} />
          </div>
          <PickerFooter context={context} />
        </PopoverContent>
      </Popover>
    </div>
  );
}
