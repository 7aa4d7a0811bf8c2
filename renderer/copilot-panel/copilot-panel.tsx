import { StaticLogoMark } from "../ui/static-logo-mark.tsx";

export function CopilotPanel() {
  return (
    <section className="grid h-full place-content-center rounded-xl bg-background text-foreground">
      <StaticLogoMark className="h-10" />
    </section>
  );
}
