/*
 * Draws its children and, while locked, a sign-in notice over them. The children keep their place
 * in the tree either way, so their state outlasts locking and unlocking.
 */
import type { ReactNode } from "react";
import { Button } from "../../ui/button.tsx";
import { CardHeading, DescriptionText } from "./texts.tsx";

interface FeatureLockOverlayProps {
  /**
   * True means unlocked: the notice is gone and the children can be used.
   */
  hidden: boolean;
  title: string;
  description: string;
  onSignIn: () => void;
  /** What is locked: it stays mounted, out of reach for pointer and keyboard. */
  children: ReactNode;
}

/** Covers its positioned parent until somebody signs in. */
export function FeatureLockOverlay({
  hidden,
  title,
  description,
  onSignIn,
  children,
}: FeatureLockOverlayProps) {
  // The notice stands beside the `inert` wrapper, since inside it its button would be dead too.
  // `contents` gives the wrapper no box of its own, so the parent's layout still applies to the
  // children.
  return (
    <>
      <div className="contents" inert={!hidden}>
        {children}
      </div>
      {!hidden && (
        <div
          data-feature-lock
          className="absolute inset-0 z-10 grid place-items-center bg-background/95 p-6 backdrop-blur-xs"
        >
          <div className="grid w-full max-w-md justify-items-center gap-2 text-center">
            <CardHeading>{title}</CardHeading>
            <DescriptionText>{description}</DescriptionText>
            <Button size="sm" className="mt-3" onClick={onSignIn}>
              Sign in
            </Button>
          </div>
        </div>
      )}
    </>
  );
}
