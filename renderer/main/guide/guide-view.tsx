import {
  ArrowLeft,
  Bot,
  ExternalLink,
  Keyboard,
  type LucideIcon,
  Settings,
  Sparkles,
} from "lucide-react";
import type { ReactNode } from "react";
import { WEB_CONTENT_PATHS } from "../../../src/shared/cloud/web-content-paths.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { ShortcutTextBadge } from "../layout/shortcut-text-badge.tsx";
import { TabPanel } from "../layout/tab-panel.tsx";
import { DescriptionText, PageTitle, SectionHeading } from "../layout/texts.tsx";
import { useRuntimeStateField } from "../state/runtime-state.ts";
import { ProductFilm } from "./product-film.tsx";

export interface GuideViewProps {
  active: boolean;
  /** The shortcuts as people read them; empty when there is none. */
  transcriptionHotkeyText: string;
  copilotHotkeyText: string;
  onBack: () => void;
  onOpenSettings: () => void;
}

interface TopicProps {
  icon: LucideIcon;
  title: string;
  children: ReactNode;
}

function Feature({ icon: Icon, title, shortcut, children }: TopicProps & { shortcut?: string }) {
  return (
    <li className="grid content-start gap-2">
      <div className="flex h-6 items-center gap-2">
        <Icon aria-hidden className="size-5 text-primary" />
        {shortcut?.trim() && <ShortcutTextBadge>{shortcut.trim()}</ShortcutTextBadge>}
      </div>
      <SectionHeading className="text-base">{title}</SectionHeading>
      <DescriptionText>{children}</DescriptionText>
    </li>
  );
}

function NextStep({ icon: Icon, title, children, action }: TopicProps & { action: ReactNode }) {
  return (
    <Card className="flex items-center gap-4 p-5">
      <Icon aria-hidden className="size-5 shrink-0 text-muted-foreground" />
      <div className="mr-auto grid gap-1">
        <SectionHeading className="text-base">{title}</SectionHeading>
        <DescriptionText>{children}</DescriptionText>
      </div>
      {action}
    </Card>
  );
}

export default function GuideView(props: GuideViewProps) {
  const { active, transcriptionHotkeyText, copilotHotkeyText, onBack, onOpenSettings } = props;
  const webBaseUrl = useRuntimeStateField("runtimePolicy")?.auth.tovauth.webBaseUrl ?? "";
  return (
    <TabPanel
      active={active}
      id="view-how-it-works"
      role="tabpanel"
      aria-labelledby="tab-dictation"
    >
      <div className="mx-auto grid w-full max-w-3xl gap-8 px-6 py-8">
        <header className="grid justify-items-start gap-2">
          <Button variant="ghost" size="sm" className="-ml-3 mb-2" onClick={onBack}>
            <ArrowLeft className="size-4" />
            Back to Dictation
          </Button>
          <PageTitle>How Tovrin works</PageTitle>
          <DescriptionText className="text-base">
            Dictate first, use Copilot when you need help from screen context, then let AI rewrite
            polish the result.
          </DescriptionText>
        </header>
        {active && <ProductFilm webBaseUrl={webBaseUrl} />}
        <ul className="grid gap-8 min-[700px]:grid-cols-3">
          <Feature icon={Keyboard} title="Dictation" shortcut={transcriptionHotkeyText}>
            Turn speech into text anywhere using your shortcut. Works best when you want fast, raw
            input.
          </Feature>
          <Feature icon={Bot} title="Copilot" shortcut={copilotHotkeyText}>
            Uses screen context to help you draft, rewrite, summarise, and reply. Best for emails,
            chats, docs, and reviews.
          </Feature>
          <Feature icon={Sparkles} title="AI rewrite">
            Cleans up dictation by fixing grammar, fillers, and phrasing. Turn it off when you want
            raw transcription.
          </Feature>
        </ul>
        <div className="grid gap-4">
          <NextStep
            icon={Settings}
            title="Personalise Tovrin"
            action={
              <Button variant="outline" onClick={onOpenSettings}>
                Open settings
              </Button>
            }
          >
            Adjust shortcuts, rewrite behaviour, and other preferences in Settings.
          </NextStep>
          <NextStep
            icon={ExternalLink}
            title="Need more help?"
            action={
              <Button asChild variant="ghost">
                <a
                  href={`${webBaseUrl}${WEB_CONTENT_PATHS.helpCenter}`}
                  target="_blank"
                  rel="noreferrer"
                >
                  Open help center
                </a>
              </Button>
            }
          >
            Open the Help center for detailed guides and more videos.
          </NextStep>
        </div>
      </div>
    </TabPanel>
  );
}
