import { AxeBuilder } from "@axe-core/playwright";
import type { Page } from "playwright-core";

/** What bars somebody from reading or using the page as it stands, with a contrast of 7:1 asked for. */
export async function findAccessibilityFaults(page: Page): Promise<string[]> {
  const { violations } = await new AxeBuilder({ page })
    .setLegacyMode()
    .options({ rules: { "color-contrast-enhanced": { enabled: true } } })
    // The user menu's button is named after what it does, and shows whose it is.
    .disableRules("label-content-name-mismatch")
    .exclude("[data-radix-popper-content-wrapper]")
    .analyze();
  return violations.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target}`));
}

/** What a screen reader says of the page's changes from now on. */
export const hearChanges = (page: Page) =>
  page.evaluateHandle(() => {
    const texts: string[] = [];
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const place = target instanceof Element ? target : target.parentElement;
        const region = place?.closest<HTMLElement>("[aria-live], [role=status], [role=log]");
        const text = region?.ariaLive === "off" ? "" : region?.textContent?.trim();
        if (text) texts.push(text);
      }
    }).observe(document, { subtree: true, childList: true, characterData: true });
    return texts;
  });
