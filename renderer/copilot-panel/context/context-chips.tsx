import { clsx } from "clsx";
import { AppWindow, Monitor, Plus, RefreshCw, TriangleAlert, X } from "lucide-react";
import { HoverCard } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import type {
  PanelScreenshot,
  SelectedTextSeed,
} from "../../../src/shared/copilot/panel-messages.ts";
import { FOCUS_RING } from "../../ui/focus-ring.ts";
import { ANCHORED_MOTION } from "../../ui/popover.tsx";
import { IconButton } from "../icon-button.tsx";
import type { CapturedScreenshot } from "../tabs/copilot-panel-tab.ts";
import { describeSelectedTextContext, formatCaptureAge, getSourceLabel } from "./source-labels.ts";

const HIDE_DELAY_MS = 120;
const EDGE_PX = 8;

export function SourceIcon({
  source,
}: {
  source: Pick<PanelScreenshot, "type" | "appIconDataUrl">;
}) {
  if (source.appIconDataUrl) {
    return <img src={source.appIconDataUrl} alt="" className="size-4 shrink-0" />;
  }
  const Icon = source.type === "screen" ? Monitor : AppWindow;
  return <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />;
}

function Chip({ className, ...settings }: ComponentProps<"div">) {
  return (
    <div
      className={clsx(
        "flex h-7 shrink-0 items-center rounded-md bg-secondary text-xs [&>button:last-child]:mr-0.5",
        className,
      )}
      {...settings}
    />
  );
}

const ChipButton = (settings: ComponentProps<typeof IconButton>) => (
  <IconButton className="size-5 [&_svg]:size-3" {...settings} />
);

function ScreenshotPreview({ screenshot }: { screenshot: CapturedScreenshot }) {
  return (
    <HoverCard.Portal>
      <HoverCard.Content
        side="top"
        align="start"
        sideOffset={EDGE_PX}
        collisionPadding={EDGE_PX}
        className={clsx(
          "z-50 grid w-56 gap-2 rounded-lg border bg-popover p-2 text-popover-foreground text-xs shadow-lg",
          ANCHORED_MOTION,
        )}
      >
        <img
          src={screenshot.dataUrl}
          alt=""
          className="aspect-video w-full rounded object-contain"
        />
        <span className="flex items-center gap-2 font-medium">
          <SourceIcon source={screenshot} />
          <span className="truncate">{getSourceLabel(screenshot)}</span>
        </span>
        <span className="text-muted-foreground">{formatCaptureAge(screenshot.capturedAtMs)}</span>
      </HoverCard.Content>
    </HoverCard.Portal>
  );
}

interface ScreenshotChipProps {
  screenshot: CapturedScreenshot;
  disabled: boolean;
  refreshing: boolean;
  errorMessage: string;
  onRefresh: () => void;
  onRemove: () => void;
}

export function ScreenshotChip({
  screenshot,
  disabled,
  refreshing,
  errorMessage,
  onRefresh,
  onRemove,
}: ScreenshotChipProps) {
  const label = getSourceLabel(screenshot);
  const refresh = errorMessage
    ? { name: `Retry refreshing ${label}: ${errorMessage}`, title: errorMessage }
    : {
        name: `Refresh ${label}`,
        title: `Refresh ${label} (${formatCaptureAge(screenshot.capturedAtMs)})`,
      };
  const RefreshIcon = errorMessage ? TriangleAlert : RefreshCw;
  return (
    <Chip>
      <HoverCard.Root openDelay={0} closeDelay={HIDE_DELAY_MS}>
        <HoverCard.Trigger asChild>
          <button
            type="button"
            aria-label={`Preview ${label}`}
            className={clsx(FOCUS_RING, "flex h-full items-center gap-1.5 rounded-md px-1.5")}
          >
            <img src={screenshot.dataUrl} alt="" className="h-5 w-8 rounded-sm object-cover" />
            <SourceIcon source={screenshot} />
            <span className="max-w-24 truncate">{label}</span>
          </button>
        </HoverCard.Trigger>
        <ScreenshotPreview screenshot={screenshot} />
      </HoverCard.Root>
      <ChipButton {...refresh} outOfUse={disabled || refreshing} onClick={onRefresh}>
        <RefreshIcon
          className={clsx(
            refreshing && "motion-safe:animate-spin",
            errorMessage && "text-destructive",
          )}
        />
      </ChipButton>
      <ChipButton name={`Remove ${label}`} outOfUse={disabled} onClick={onRemove}>
        <X />
      </ChipButton>
    </Chip>
  );
}

export function TextGlyph(): ReactNode {
  return (
    <span aria-hidden className="grid w-4 shrink-0 place-content-center font-medium text-primary">
      Aa
    </span>
  );
}

interface SelectedTextChipProps {
  selectedText: SelectedTextSeed;
  disabled: boolean;
  onRemove: () => void;
}

export function SelectedTextChip({ selectedText, disabled, onRemove }: SelectedTextChipProps) {
  const { chipPreview, tooltip } = describeSelectedTextContext(selectedText);
  return (
    <Chip title={tooltip} className="pl-1.5">
      <TextGlyph />
      <span className="mx-1.5 max-w-40 truncate">{chipPreview}</span>
      <ChipButton name="Remove selected text context" outOfUse={disabled} onClick={onRemove}>
        <X />
      </ChipButton>
    </Chip>
  );
}

interface SuggestedSourceChipProps {
  source: PanelScreenshot;
  disabled: boolean;
  onAdd: () => void;
}

export function SuggestedSourceChip({ source, disabled, onAdd }: SuggestedSourceChipProps) {
  const label = getSourceLabel(source);
  return (
    <button
      type="button"
      aria-label={`Add ${label}`}
      title={`Add ${label}`}
      disabled={disabled}
      onClick={onAdd}
      className={clsx(
        FOCUS_RING,
        "flex h-7 shrink-0 items-center gap-1.5 rounded-md border border-dashed px-1.5 text-muted-foreground text-xs transition-colors hover:bg-secondary hover:text-foreground disabled:pointer-events-none disabled:opacity-50 [&_img]:grayscale hover:[&_img]:grayscale-0",
      )}
    >
      <SourceIcon source={source} />
      <span className="max-w-24 truncate">{label}</span>
      <Plus className="size-3" />
    </button>
  );
}
