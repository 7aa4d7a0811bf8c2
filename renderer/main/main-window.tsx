import { StaticLogoMark } from "../ui/static-logo-mark.tsx";

export function MainWindow() {
  return (
    <main className="grid h-full place-content-center justify-items-center gap-4 bg-background text-foreground">
      <StaticLogoMark className="h-17" />
      <h1 className="font-semibold">Tovrin</h1>
    </main>
  );
}
