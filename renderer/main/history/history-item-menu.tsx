import { Download, type LucideIcon, MessageSquareText, Trash2 } from "lucide-react";
import { DropdownMenuItem } from "../../ui/dropdown-menu.tsx";
import { MoreActionsMenu } from "../layout/more-actions-menu.tsx";

export interface HistoryItemAction {
  icon: LucideIcon;
  label: string;
  onSelect: () => void;
}

/** An entry shows only when there is somebody to handle it. */
interface HistoryItemMenuProps {
  retryAction?: HistoryItemAction | null;
  rewriteAction?: HistoryItemAction | null;
  onFeedback?: (() => void) | undefined;
  onDownloadAudio?: (() => void) | undefined;
  onDelete?: (() => void) | undefined;
}

function Entry({ icon: Icon, label, onSelect }: HistoryItemAction) {
  return (
    <DropdownMenuItem onSelect={onSelect}>
      <Icon />
      {label}
    </DropdownMenuItem>
  );
}

export function HistoryItemMenu({
  retryAction,
  rewriteAction,
  onFeedback,
  onDownloadAudio,
  onDelete,
}: HistoryItemMenuProps) {
  return (
    <MoreActionsMenu label="More actions" className="size-8 text-muted-foreground">
      {retryAction && <Entry {...retryAction} />}
      {rewriteAction && <Entry {...rewriteAction} />}
      {onFeedback && <Entry icon={MessageSquareText} label="Feedback" onSelect={onFeedback} />}
      {onDownloadAudio && (
        <Entry icon={Download} label="Download audio" onSelect={onDownloadAudio} />
      )}
      {onDelete && (
        <DropdownMenuItem variant="destructive" onSelect={onDelete}>
          <Trash2 />
          Delete
        </DropdownMenuItem>
      )}
    </MoreActionsMenu>
  );
}
