import { LogoMark } from "../ui/logo-mark.tsx";

/** The same picture as the placeholder of main.html, which it replaces. */
export function StartupSplash() {
  return (
    <div className="grid flex-1 place-content-center justify-items-center gap-3.5">
      <LogoMark title="Tovrin loading" />
      <span className="font-semibold text-[15px] leading-[normal]">Tovrin</span>
    </div>
  );
}
