import "./styles/account-menu.css";
import "./texts/index.ts";
import { client, pageElement, showToast, t } from "../base/index.ts";
import { initAccountMenu } from "./account-menu.ts";
import { createAppPolicy } from "./app-policy.ts";
import type { Sheet } from "./sheet/sheet.ts";
import type { SettingsSurroundings } from "./surroundings.ts";

export interface Settings {
  /** Opens the sheet. Without an id, or with one that names no page, it shows the page that was shown last. */
  openSettingsPage(pageId?: string): void;
  /** Opens the diagnostics and runs them, unless they run already. */
  openDiagnostics(): void;
  /** Loads the sheet's code ahead, so that its first opening is as quick as the later ones. */
  preload(): void;
  /** Offers the starter set of skills when that is due and `isWelcome` says so; else the next start does. */
  maybeShowSkillPresetGuide(isWelcome: () => boolean): Promise<void>;
}

/** Brings the foot of the side panel to life. The sheet and its pages are no part of the first window. */
export function initSettings(surroundings: SettingsSurroundings): Settings {
  const policy = createAppPolicy();
  let sheet: Promise<Sheet> | null = null;
  const loadSheet = () => {
    sheet ??= import("./load-sheet.ts").then((module) =>
      module.loadSheet({ ...surroundings, policy, refreshAccountMenu }),
    );
    return sheet;
  };
  const openSettingsPage = async (pageId?: string) => {
    try {
      (await loadSheet()).open(pageId);
    } catch (error) {
      sheet = null;
      console.error("[settings] the sheet could not be opened:", error);
      showToast(t("settings.openFailed"));
    }
  };

  const openDiagnostics = async () => {
    await openSettingsPage("diagnostics");
    (await sheet)?.startShownPage();
  };

  const refreshAccountMenu = initAccountMenu(policy, openSettingsPage);
  pageElement("settingsBtn", HTMLButtonElement).addEventListener("click", () => void openSettingsPage());
  // Areas below this one lead to a page of the settings by its id.
  document.addEventListener("click", ({ target }) => {
    const link = target instanceof Element && target.closest<HTMLElement>("[data-opens-settings]");
    if (link) void openSettingsPage(link.dataset.opensSettings);
  });
  pageElement("accountRow", HTMLElement).hidden = false;
  const readAccount = () => void policy.refreshAppPolicy().then(refreshAccountMenu);
  readAccount();
  // Sent with each answer of the service, so that its policy is known from the first one on, and at each change of the
  // user, which is how the page learns of a sign-in that the service ended.
  client.onModelsChanged(readAccount);
  const preload = () =>
    void loadSheet().catch((error: unknown) => {
      sheet = null;
      console.warn("[settings] the sheet could not be loaded ahead:", error);
    });
  const maybeShowSkillPresetGuide = async (isWelcome: () => boolean) => {
    const answer = await client.getSkillPresetGuide();
    if (!answer.ok || !answer.guide.shouldShow) return;
    const { showSkillPresetGuide } = await import("./skill-offer/skill-offer.ts");
    await showSkillPresetGuide(answer.guide.guidePresetId, { ...surroundings, openSettingsPage, isWelcome });
  };
  return { openSettingsPage, openDiagnostics, preload, maybeShowSkillPresetGuide };
}
