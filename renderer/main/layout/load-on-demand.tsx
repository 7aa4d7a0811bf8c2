import { type ComponentType, type ReactNode, useEffect, useState } from "react";
import { DescriptionText } from "./texts.tsx";

/** Says what is coming, unless it is there at once. */
function LoadingText({ children }: { children: string }) {
  return (
    <DescriptionText className="fade-in-0 m-auto animate-in fill-mode-both delay-150">
      {children}
    </DescriptionText>
  );
}

/**
 * A component whose code comes when it is first drawn. Until then the placeholder stands there, for a
 * whole view a text. React's own `lazy` would leave it in place for 300 ms, however fast the code is
 * there: each tab would open that much later.
 */
export function loadOnDemand<Settings extends object>(
  load: () => Promise<{ default: ComponentType<Settings> }>,
  placeholder: ReactNode = null,
): ComponentType<Settings> {
  const isView = typeof placeholder === "string";
  let known: ComponentType<Settings> | null = null;
  // biome-ignore lint/correctness/noComponentHookFactories: runs once for each view, in its module
  return function OnDemand(settings) {
    const [Component, setComponent] = useState(() => known);
    const [failure, setFailure] = useState<Error | null>(null);
    useEffect(() => {
      const loading = load().then((module) => {
        known = module.default;
        setComponent(() => known);
      });
      if (isView) loading.catch(setFailure);
    }, []);
    // An update may have replaced the files of the Tovrin that runs. The net around the view tells what helps.
    if (failure) throw failure;
    if (Component) return <Component {...settings} />;
    return isView ? <LoadingText>{placeholder}</LoadingText> : placeholder;
  };
}
