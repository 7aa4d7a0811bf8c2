import { type ComponentType, type ReactNode, useEffect, useState } from "react";
import { DescriptionText } from "./texts.tsx";

/** Says what is coming, unless it is there at once. */
export function LoadingText({ children }: { children: string }) {
  return (
    <DescriptionText className="fade-in-0 m-auto animate-in fill-mode-both delay-150">
      {children}
    </DescriptionText>
  );
}

/**
 * A component whose code comes when it is first drawn. React's own `lazy` would leave the placeholder
 * in place for 300 ms, however fast the code is there: each tab would open that much later.
 */
export function loadOnDemand<Settings extends object>(
  load: () => Promise<{ default: ComponentType<Settings> }>,
  placeholder: ReactNode = null,
): ComponentType<Settings> {
  let known: ComponentType<Settings> | null = null;
  // biome-ignore lint/correctness/noComponentHookFactories: runs once for each view, in its module
  return function OnDemand(settings) {
    const [Component, setComponent] = useState(() => known);
    useEffect(() => {
      load().then((module) => {
        known = module.default;
        setComponent(() => known);
      });
    }, []);
    return Component ? <Component {...settings} /> : placeholder;
  };
}
