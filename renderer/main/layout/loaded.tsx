import { type ReactNode, Suspense } from "react";
import { DescriptionText } from "./texts.tsx";

/** A view's code comes when it is first shown. */
export function Loaded({ placeholder, children }: { placeholder: string; children: ReactNode }) {
  const text = (
    <DescriptionText className="fade-in-0 m-auto animate-in fill-mode-both delay-150">
      {placeholder}
    </DescriptionText>
  );
  return <Suspense fallback={text}>{children}</Suspense>;
}
