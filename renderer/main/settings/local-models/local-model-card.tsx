import { Check } from "lucide-react";
import { type ReactNode, useRef } from "react";
import type { LocalModelCatalogEntry } from "../../../../src/shared/models/local-model-catalog.ts";
import { Badge } from "../../../ui/badge.tsx";
import { Button } from "../../../ui/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { Progress } from "../../../ui/progress.tsx";
import { CardHeading, DescriptionText, HintText } from "../../layout/texts.tsx";
import type { LocalModelDownloadState, LocalModelUiStatus } from "../settings-ui-store.ts";

const FAULTS = ["Download failed", "Status unknown"];

interface LocalModelCardProps {
  id: string;
  title: string;
  actionButtonId: string;
  model: Pick<LocalModelCatalogEntry, "label" | "sizeLabel" | "description">;
  status: LocalModelUiStatus;
  download: LocalModelDownloadState;
  onDownload: () => void;
  onCheck: () => void;
  onRemove: () => void;
  /** Of a download that was broken off. */
  onDelete: () => void;
  /** Local is chosen, which the end of the download doesn't save. */
  isUnsaved?: boolean;
  /** Stands in place of the line that names the model. */
  control?: ReactNode;
}

function DownloadProgress({
  label,
  download,
}: {
  label: string;
  download: LocalModelDownloadState;
}) {
  return (
    <div className="grid gap-2">
      <Progress value={download.progressPct} aria-label={`${label} download`} />
      {/* It changes ten times a second; the bar tells a screen reader how far it is. */}
      <HintText
        role="status"
        aria-live={download.busy ? "off" : undefined}
        className="tabular-nums"
      >
        {download.progressLabel || `Downloading ${label}…`}
      </HintText>
    </div>
  );
}

function ManageMenu({
  label,
  onCheck,
  onRemove,
}: Record<"onCheck" | "onRemove", () => void> & { label: string }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={`Manage ${label}`}>
          Manage
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem onSelect={onCheck}>Check for problems</DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onRemove}>Remove from computer</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** A model's files on this computer, and the one thing to do about them. */
export function LocalModelCard(props: LocalModelCardProps) {
  const { model, status, download, control } = props;
  const { label, sizeLabel, description } = model;
  const isFault = status.state === "repair" || FAULTS.includes(status.text);
  const isOnDisk = ["ready", "update", "repair"].includes(status.state);
  const isPaused = status.state === "missing" && download.progressVisible;
  const text = status.text === "Not downloaded" || status.state === "ready" ? "" : status.text;
  const card = useRef<HTMLFieldSetElement>(null);
  /** For a button that makes room for the progress, or goes with it. */
  const leaveButtonFor = (action: () => void) => () => {
    card.current?.focus({ preventScroll: true });
    action();
  };
  return (
    <fieldset
      ref={card}
      id={props.id}
      aria-label={props.title}
      tabIndex={-1}
      className="grid min-w-0 gap-4 rounded-lg outline-none transition-shadow data-highlight:ring-2 data-highlight:ring-primary data-highlight:ring-offset-8 data-highlight:ring-offset-card focus-visible:ring-2 focus-visible:ring-ring focus-visible:ring-offset-8 focus-visible:ring-offset-card"
    >
      <div className="grid gap-1">
        <CardHeading>{props.title}</CardHeading>
        <DescriptionText>{description}</DescriptionText>
      </div>
      {control ?? <p className="text-sm">{`${label} — ${sizeLabel}`}</p>}
      {status.state === "downloading" ? (
        <>
          <DownloadProgress label={label} download={download} />
          <HintText>
            {props.isUnsaved
              ? "It goes on when you close this window, but Dictation stays in the cloud until you save."
              : "It goes on when you close this window."}
          </HintText>
        </>
      ) : (
        <div className="flex flex-wrap items-center gap-2">
          {text && (
            <span
              className={isFault ? "text-destructive text-sm" : "text-muted-foreground text-sm"}
            >
              {text}
            </span>
          )}
          {status.state === "ready" ? (
            <Badge variant="secondary" role="status">
              <Check aria-hidden className="size-3" />
              Downloaded
            </Badge>
          ) : (
            <Button
              id={props.actionButtonId}
              variant="outline"
              size="sm"
              disabled={download.busy}
              onClick={leaveButtonFor(props.onDownload)}
            >
              {download.buttonLabel}
            </Button>
          )}
          {isPaused && (
            <Button variant="ghost" size="sm" onClick={leaveButtonFor(props.onDelete)}>
              Delete download
            </Button>
          )}
          {isOnDisk && (
            <ManageMenu label={label} onCheck={props.onCheck} onRemove={props.onRemove} />
          )}
        </div>
      )}
      {isPaused && <DownloadProgress label={label} download={download} />}
    </fieldset>
  );
}
