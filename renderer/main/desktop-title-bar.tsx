import type { ReactNode } from "react";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { StaticLogoMark } from "../ui/static-logo-mark.tsx";
import { WINDOW_TOP } from "./layout/window-top.ts";

function ProductBrand() {
  return (
    <span className="flex items-center gap-2.5 font-semibold text-sm">
      <StaticLogoMark className="h-4" />
      Tovrin
    </span>
  );
}

interface DesktopTitleBarProps {
  children?: ReactNode;
  showBrand?: boolean;
}

/**
 * On Windows this strip stands in for the system's title bar. Elsewhere it appears only when it has
 * something to hold.
 */
export function DesktopTitleBar({ children, showBrand = true }: DesktopTitleBarProps) {
  if (!children && bridge().platform !== "win32") return null;
  return (
    <header
      className={`sticky top-0 z-10 flex h-[46px] shrink-0 items-center gap-3 bg-background ${WINDOW_TOP}`}
    >
      {children ?? (showBrand && <ProductBrand />)}
    </header>
  );
}
