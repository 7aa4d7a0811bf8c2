import type { ComponentType } from "react";
import type { DemoProps } from "../demos/use-demo-phase.ts";
import { WelcomeCopilotDemo } from "./welcome-copilot-demo.tsx";
import { WelcomeLanguagesDemo } from "./welcome-languages-demo.tsx";
import { WelcomeToneDemo } from "./welcome-tone-demo.tsx";
import { WelcomeVoiceDemo } from "./welcome-voice-demo.tsx";

interface WelcomeSlide {
  id: string;
  headline: string;
  description: string;
  Demo: ComponentType<DemoProps>;
  durationMs: number;
}

export const WELCOME_SLIDES: readonly WelcomeSlide[] = [
  {
    id: "voice",
    headline: "Just speak. Tovrin writes.",
    description:
      "Talk the way you talk. Tovrin drops the fillers, corrects the grammar and polishes the text at once.",
    Demo: WelcomeVoiceDemo,
    durationMs: 5555,
  },
  {
    id: "copilot",
    headline: "Your AI co-pilot, everywhere.",
    description:
      "Tovrin reads what is on your screen and drafts the reply, right where you are: in Slack, WhatsApp or an email.",
    Demo: WelcomeCopilotDemo,
    durationMs: 12_600,
  },
  {
    id: "tone",
    headline: "The right tone, everywhere.",
    description:
      "Professional in an email, casual on WhatsApp, concise on Slack: Tovrin gives each reply its own voice.",
    Demo: WelcomeToneDemo,
    durationMs: 5200,
  },
  {
    id: "languages",
    headline: "Speak any language.",
    description:
      "Tovrin writes what you say at once. It expects English until you choose another language in Settings.",
    Demo: WelcomeLanguagesDemo,
    durationMs: 12_592,
  },
];
