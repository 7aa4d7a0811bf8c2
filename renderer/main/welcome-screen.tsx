import { LoaderCircle } from "lucide-react";
import { Button } from "../ui/button.tsx";
import { InlineStatusAlert } from "../ui/inline-status-alert.tsx";
import { StaticLogoMark } from "../ui/static-logo-mark.tsx";
import { signIn, usePageStore } from "./page-store.ts";

export function WelcomeScreen() {
  const isSigningIn = usePageStore((page) => page.isSigningIn);
  const errorText = usePageStore((page) => page.errorText);
  return (
    <main className="m-auto flex w-full max-w-sm flex-col items-center px-6 py-10 text-center">
      <StaticLogoMark className="h-14" />
      <h1 className="mt-8 font-semibold text-2xl tracking-tight">Speak, and Tovrin writes</h1>
      <p className="mt-3 text-balance text-muted-foreground text-sm leading-relaxed">
        Hold a shortcut, say what you want to write, and the text appears where your cursor is.
      </p>
      <div className="mt-8 grid w-full">
        <Button size="lg" onClick={signIn}>
          Sign in
        </Button>
      </div>
      <div className="mt-4 min-h-11 w-full">
        {isSigningIn ? (
          <p
            role="status"
            className="flex items-center justify-center gap-2 py-2.5 text-muted-foreground text-sm"
          >
            <LoaderCircle className="size-4 motion-safe:animate-spin" />
            Continue in your browser
          </p>
        ) : (
          <InlineStatusAlert isError message={errorText} />
        )}
      </div>
    </main>
  );
}
