import { useState } from "react";
import { WEB_CONTENT_PATHS } from "../../../src/shared/cloud/web-content-paths.ts";
import { Button } from "../../ui/button.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { focusActiveTab } from "../shell/tab-strip.tsx";
import poster from "./film-poster.jpg";

const FILM_VERSION = "1";

/** Nothing but the poster is fetched before somebody wants to see it. */
export function ProductFilm({ webBaseUrl }: { webBaseUrl: string }) {
  const [hasFailed, setFailed] = useState(false);
  const tryAgain = () => {
    // The button goes, and the film too if it fails again.
    focusActiveTab();
    setFailed(false);
  };
  // Set when the application is built; on a development machine one service plays both hosts.
  const mediaBaseUrl = import.meta.env.RENDERER_VITE_MEDIA_BASE_URL || webBaseUrl;

  if (hasFailed) {
    return (
      <div className="grid aspect-video place-content-center justify-items-center gap-4 rounded-xl bg-muted">
        <DescriptionText role="alert">
          The film couldn't be loaded. Check your connection, then try again.
        </DescriptionText>
        <Button variant="outline" onClick={tryAgain}>
          Try again
        </Button>
      </div>
    );
  }
  return (
    <video
      controls
      playsInline
      preload="none"
      // Captions from another host load only so.
      crossOrigin="anonymous"
      poster={poster}
      aria-label="Tovrin product demonstration with English captions"
      className="aspect-video w-full rounded-xl bg-muted"
    >
      <source
        src={`${mediaBaseUrl}${WEB_CONTENT_PATHS.film}?v=${FILM_VERSION}`}
        type="video/mp4"
        onError={() => setFailed(true)}
      />
      <track
        kind="captions"
        label="English"
        srcLang="en"
        src={`${webBaseUrl}${WEB_CONTENT_PATHS.captions}`}
      />
    </video>
  );
}
