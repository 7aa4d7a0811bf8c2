import { ArrowLeft, ArrowRight } from "lucide-react";
import { type KeyboardEvent, useEffect, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { FOCUS_RING } from "../../ui/focus-ring.ts";
import { isMotionUnwanted } from "../demos/use-demo-phase.ts";
import { DescriptionText, SectionHeading } from "../layout/texts.tsx";
import { usePageVisible } from "../state/use-page-visible.ts";
import { WELCOME_SLIDES } from "./welcome-slides.ts";

const SLIDE_ADVANCE_EXTRA_MS = 2000;
const SLIDE_COUNT = WELCOME_SLIDES.length;

const KEY_TARGETS: Record<string, (index: number) => number> = {
  ArrowRight: (index) => index + 1,
  ArrowLeft: (index) => index - 1,
  Home: () => 0,
  End: () => SLIDE_COUNT - 1,
};

/** Moves on by itself until the user takes over; then it is his, and each slide plays for ever. */
export function WelcomeCarousel() {
  const [activeIndex, setActiveIndex] = useState(0);
  const [isHovered, setHovered] = useState(false);
  const [userNavigated, setUserNavigated] = useState(false);
  const isVisible = usePageVisible();
  const isAdvancing = isVisible && !isHovered && !userNavigated;
  const slide = WELCOME_SLIDES[activeIndex];
  const durationMs = slide?.durationMs ?? 0;

  const show = (index: number) => setActiveIndex((index + SLIDE_COUNT) % SLIDE_COUNT);
  const navigate = (index: number) => {
    setUserNavigated(true);
    show(index);
  };

  useEffect(() => {
    if (!isAdvancing || isMotionUnwanted()) return;
    const next = (activeIndex + 1) % SLIDE_COUNT;
    const timer = setTimeout(() => setActiveIndex(next), durationMs + SLIDE_ADVANCE_EXTRA_MS);
    return () => clearTimeout(timer);
  }, [activeIndex, durationMs, isAdvancing]);

  const onKeyDown = (event: KeyboardEvent) => {
    const target = KEY_TARGETS[event.key];
    if (!target) return;
    event.preventDefault();
    navigate(target(activeIndex));
  };

  if (!slide) return null;
  const { Demo } = slide;
  return (
    <section
      aria-label="Tovrin onboarding"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its arrow keys turn the slides
      tabIndex={0}
      className={classNames(
        FOCUS_RING,
        "flex min-h-0 flex-col gap-4 p-8 focus-visible:-outline-offset-2",
      )}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onFocus={() => setUserNavigated(true)}
      onKeyDown={onKeyDown}
    >
      <div className="grid gap-2">
        <SectionHeading className="text-2xl">{slide.headline}</SectionHeading>
        <DescriptionText className="min-h-12">{slide.description}</DescriptionText>
      </div>
      <div className="flex min-h-0 flex-1 flex-col items-center justify-end overflow-hidden rounded-2xl bg-muted px-6 py-4 *:my-auto">
        <Demo key={`${slide.id} ${userNavigated}`} shouldLoop={userNavigated} />
      </div>
      <div className="flex items-center gap-3">
        <fieldset aria-label="Onboarding slides" className="mr-auto -ml-1 flex gap-1">
          {WELCOME_SLIDES.map(({ id, headline }, index) => (
            <button
              key={id}
              type="button"
              aria-label={`Show slide ${index + 1}: ${headline}`}
              aria-pressed={index === activeIndex}
              className="group rounded-full p-1 outline-none focus-visible:ring-2 focus-visible:ring-ring"
              onClick={() => navigate(index)}
            >
              <span className="block h-2 w-2 rounded-full bg-control transition-all duration-200 group-aria-pressed:w-6 group-aria-pressed:bg-primary" />
            </button>
          ))}
        </fieldset>
        <Button
          variant="outline"
          size="icon"
          className="rounded-full"
          aria-label="Previous slide"
          title="Previous slide"
          onClick={() => navigate(activeIndex - 1)}
        >
          <ArrowLeft className="size-4" />
        </Button>
        <Button
          variant="outline"
          size="icon"
          className="rounded-full"
          aria-label="Next slide"
          title="Next slide"
          onClick={() => navigate(activeIndex + 1)}
        >
          <ArrowRight className="size-4" />
        </Button>
      </div>
    </section>
  );
}
