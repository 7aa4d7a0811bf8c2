import { ChevronLeft, ChevronRight } from "lucide-react";
import { IconActionButton } from "../layout/icon-action-button.tsx";
import { HintText } from "../layout/texts.tsx";

interface HistoryPagerProps {
  /** Counted from 0. */
  page: number;
  pageCount: number;
  onTurn: (page: number) => void;
}

/** At either end a button is out of use but keeps the focus, or the keyboard would lose its place. */
export function HistoryPager({ page, pageCount, onTurn }: HistoryPagerProps) {
  const turnTo = (target: number) => ({
    outOfUse: target < 0 || target >= pageCount,
    onClick: () => onTurn(target),
  });
  return (
    <div className="flex items-center gap-1">
      <IconActionButton
        variant="ghost"
        tooltip="Previous page"
        aria-label="Previous page"
        {...turnTo(page - 1)}
      >
        <ChevronLeft />
      </IconActionButton>
      <HintText className="tabular-nums">{`${page + 1} / ${pageCount}`}</HintText>
      <IconActionButton
        variant="ghost"
        tooltip="Next page"
        aria-label="Next page"
        {...turnTo(page + 1)}
      >
        <ChevronRight />
      </IconActionButton>
    </div>
  );
}
