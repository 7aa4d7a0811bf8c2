import { useState } from "react";
import { getFilmAddress, WEB_CONTENT_PATHS } from "../../../src/shared/cloud/web-content-paths.ts";
import { Button } from "../../ui/button.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { InlineLink } from "../settings/inline-link.tsx";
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
  const address = getFilmAddress(webBaseUrl);
  const host = URL.parse(address)?.host;

  if (hasFailed) {
    return (
      <div className="grid aspect-video place-content-center justify-items-center gap-4 rounded-xl bg-muted">
        <DescriptionText role="alert" className="text-center">
          The film couldn't be loaded. Check your connection, then try again.
          {host && (
            <span className="block">
              You can also open it at{" "}
              <InlineLink asChild>
                <a href={address} target="_blank" rel="noreferrer">
                  {host}
                </a>
              </InlineLink>
              .
            </span>
          )}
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
        src={`${address}?v=${FILM_VERSION}`}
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
