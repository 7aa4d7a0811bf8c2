import { type LucideIcon, PanelLeft } from "lucide-react";
import type { ReactNode, Ref } from "react";
import { AlertDialogAction } from "../../ui/alert-dialog.tsx";
import { Button } from "../../ui/button.tsx";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import {
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
} from "../../ui/resizable-panels.tsx";
import { Sheet, SheetContent, SheetDescription, SheetHeader, SheetTitle } from "../../ui/sheet.tsx";
import { DescriptionText, HintText } from "../layout/texts.tsx";
import { useToday } from "../state/use-today.ts";
import { HistoryEmptyState } from "./history-empty-state.tsx";
import { HistoryItemMenu } from "./history-item-menu.tsx";
import { HistoryListRow } from "./history-list-row.tsx";
import { HistoryPager } from "./history-pager.tsx";
import type { DeletionQuestion, HistoryPanelState } from "./use-history-panel.ts";

const PLACEHOLDER_ROWS = [0, 1, 2, 3, 4];

interface QuestionTexts {
  title: string;
  describe: (id: number) => string;
  action: string;
}

export interface HistoryPanelTexts {
  icon: LucideIcon;
  /** What the list is called, such as "Requests". */
  name: string;
  /** One of them and many. */
  count: [one: string, many: string];
  empty: { title: string; description: string };
  nothingSelected: { title: string; description: string };
  loadingEntry: string;
  missingEntry: string;
  sheet: { title: string; description: string };
  questions: Record<DeletionQuestion["kind"], QuestionTexts>;
}

interface HistoryRow {
  timestamp: string;
  badges: ReactNode;
  preview: string;
}

interface HistoryPanelLayoutProps<Item extends { id: number }> {
  panel: HistoryPanelState<Item>;
  texts: HistoryPanelTexts;
  describeRow: (item: Item) => HistoryRow;
  /** The long list of meetings can also be turned from its top. */
  hasPagerOnTop?: boolean;
  children: (item: Item) => ReactNode;
}

function HistoryList<Item extends { id: number }>({
  panel,
  texts,
  describeRow,
  hasPagerOnTop,
  scroller,
}: Omit<HistoryPanelLayoutProps<Item>, "children"> & { scroller?: Ref<HTMLDivElement> }) {
  const { items, page, pageCount, isLoading, selectedId } = panel;
  const pager = <HistoryPager page={page} pageCount={pageCount} onTurn={panel.turnPage} />;
  return (
    <div className="flex h-full flex-col">
      <div className="flex h-8 shrink-0 items-center justify-between pl-4">
        <HintText>{!isLoading && formatCount(panel.total, texts)}</HintText>
        {hasPagerOnTop && pageCount > 1 && pager}
      </div>
      {/* Another page begins at its top. */}
      <div key={page} ref={scroller} className="min-h-0 flex-1 overflow-y-auto">
        {isLoading ? (
          <div aria-hidden className="fade-in-0 grid animate-in gap-1 fill-mode-both delay-150">
            {PLACEHOLDER_ROWS.map((row) => (
              <div key={row} className="h-[88px] rounded-lg bg-muted" />
            ))}
          </div>
        ) : (
          <ul className="grid grid-cols-1 gap-1 pb-2">
            {items.map((item) => (
              <HistoryListRow
                key={item.id}
                {...describeRow(item)}
                isSelected={item.id === selectedId}
                onSelect={() => panel.choose(item.id)}
                actionMenu={<HistoryItemMenu onDelete={() => panel.askToDelete(item.id)} />}
              />
            ))}
          </ul>
        )}
      </div>
      {pageCount > 1 && (
        <div className="flex h-11 shrink-0 items-center justify-between border-t pl-4">
          <HintText className="tabular-nums">{`Page ${page + 1} of ${pageCount}`}</HintText>
          {pager}
        </div>
      )}
    </div>
  );
}

const formatCount = (total: number, { count: [one, many] }: HistoryPanelTexts) =>
  `${total.toLocaleString()} ${total === 1 ? one : many}`;

/** The list beside the entry; where the window is narrow, the list comes in from the side. */
export function HistoryPanelLayout<Item extends { id: number }>(
  props: HistoryPanelLayoutProps<Item>,
) {
  useToday();
  const { panel, texts, children } = props;
  const { message, shownItem, question, total, isLoading } = panel;
  const { title, describe, action } = texts.questions[question.kind];
  const messageLine = message && (
    <InlineStatusAlert
      message={message.text}
      isError={message.isError}
      // What is over at once needs no word that it goes on.
      className="fade-in-0 animate-in fill-mode-both delay-150"
    />
  );

  const renderEntry = () => {
    if (shownItem) return children(shownItem);
    if (!panel.selectedId) {
      return !isLoading && <HistoryEmptyState icon={texts.icon} {...texts.nothingSelected} />;
    }
    const text = shownItem === null ? texts.missingEntry : texts.loadingEntry;
    return (
      <DescriptionText className="fade-in-0 animate-in fill-mode-both delay-150">
        {text}
      </DescriptionText>
    );
  };

  return (
    <section
      ref={panel.frame}
      tabIndex={-1}
      aria-label={texts.name}
      className="flex min-h-0 flex-1 flex-col focus-visible:outline-2 focus-visible:outline-ring focus-visible:-outline-offset-2"
    >
      <h2 className="sr-only">{texts.name}</h2>
      {total === 0 && !isLoading ? (
        <div className="m-auto grid w-full max-w-md gap-4 px-6 pb-16">
          {messageLine}
          {message?.isError ? (
            <Button variant="outline" className="m-auto" onClick={() => panel.refresh(true)}>
              Retry
            </Button>
          ) : (
            <HistoryEmptyState icon={texts.icon} {...texts.empty} />
          )}
        </div>
      ) : (
        <>
          <div className="flex shrink-0 items-center gap-3 border-b px-6 pb-3 md:hidden">
            <Button variant="outline" size="sm" onClick={() => panel.setListOpen(true)}>
              <PanelLeft className="size-4" />
              {texts.name}
            </Button>
            <HintText>{!isLoading && formatCount(total, texts)}</HintText>
          </div>
          <ResizablePanelGroup className="min-h-0 flex-1 max-md:[&>[role=separator]]:hidden">
            <ResizablePanel defaultSize={32} minSize={30} className="pl-2 max-md:hidden">
              <HistoryList {...props} scroller={panel.scroller} />
            </ResizablePanel>
            <ResizableHandle withHandle />
            <ResizablePanel defaultSize={68} minSize={36}>
              {/* Another entry begins at its top, with its media closed. After a click into it, keys scroll it. */}
              <div
                key={panel.selectedId}
                tabIndex={-1}
                className="h-full overflow-y-auto px-6 pt-1 pb-8 outline-none max-md:pt-4"
              >
                <div className="@container grid max-w-3xl gap-4">
                  {messageLine}
                  {renderEntry()}
                </div>
              </div>
            </ResizablePanel>
          </ResizablePanelGroup>
        </>
      )}
      <Sheet open={panel.isListOpen} onOpenChange={panel.setListOpen}>
        <SheetContent side="left" className="w-80 max-w-[85vw] px-2">
          <SheetHeader className="sr-only">
            <SheetTitle>{texts.sheet.title}</SheetTitle>
            <SheetDescription>{texts.sheet.description}</SheetDescription>
          </SheetHeader>
          <HistoryList {...props} />
        </SheetContent>
      </Sheet>
      <ConfirmDialog
        open={question.isAsked}
        title={title}
        description={describe(question.id)}
        action={
          <AlertDialogAction variant="destructive" onClick={panel.confirm}>
            {action}
          </AlertDialogAction>
        }
        onClose={panel.closeQuestion}
      />
    </section>
  );
}
