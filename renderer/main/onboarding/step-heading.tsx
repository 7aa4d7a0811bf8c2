import { DescriptionText, PageTitle } from "../layout/texts.tsx";

export function StepHeading({ title, description }: { title: string; description: string }) {
  return (
    <header className="grid gap-2">
      <PageTitle className="text-balance">{title}</PageTitle>
      <DescriptionText className="text-base">{description}</DescriptionText>
    </header>
  );
}
