/*
 * Asks in a dialog whether to add the starter set of skills, and adds it when the user agrees. The
 * dialog draws itself again around each attempt; it answers "applied" when no skill is reported as
 * failed, and otherwise stays open with the reason, so that the user can try again. The status it
 * ends with is sent to the main process, after the skills page was asked for if the user chose to
 * browse.
 */
import "./skill-offer.css";
import { html, render } from "lit-html";
import type { PresetGuideStatus, SkillFailure } from "../../../shared/channels/index.ts";
import {
  client,
  getLocale,
  loadLateTexts,
  openDialog,
  refusalSentence,
  showToast,
  t,
} from "../../base/index.ts";
import { button, type Status, statusLine } from "../sheet/controls.ts";
import type { SettingsSurroundings } from "../surroundings.ts";
import "./texts/index.ts";

export type OfferSurroundings = Pick<SettingsSurroundings, "anySessionRunning" | "onSkillsChanged"> & {
  openSettingsPage(pageId: string): void;
  /** False when the dialog would get in the user's way. */
  isWelcome(): boolean;
};

/** Offers the starter set of skills when it could not be added by itself. Whatever the answer, that is asked once. */
export async function showSkillPresetGuide(presetId: string, page: OfferSurroundings): Promise<void> {
  // The question of welcome comes after this wait, since its answer may change meanwhile. Leaving
  // at that point sends no status.
  await loadLateTexts();
  if (!page.isWelcome()) return;
  const status = await openDialog<PresetGuideStatus>({
    className: "skill-preset-guide-panel",
    cardClass: "skill-preset-guide-card",
    dismissed: "deferred",
    fill(card, answer) {
      let isApplying = false;
      let failure: Status | null = null;
      const apply = async () => {
        // Drawn as busy before the wait, so that the button takes no second press while the first
        // attempt still runs.
        isApplying = true;
        draw();
        const reason = await applyPreset(presetId, page);
        isApplying = false;
        if (!reason) return answer("applied");
        failure = { kind: "error", text: () => reason };
        // The dialog can be dismissed while the attempt runs. Its card is then out of the page,
        // and a toast carries the reason instead.
        if (card.isConnected) draw();
        else showToast(reason);
      };
      const draw = () =>
        render(
          html`<h2 id="skillPresetGuideTitle" class="name-prompt-title" data-dialog-title>${t("skills.guide.title")}</h2>
            <p data-dialog-message>${t("skills.guide.lead")}</p>
            <ul>${[1, 2, 3, 4].map((point) => html`<li>${t(`skills.guide.point${point}`)}</li>`)}</ul>
            <p class="skill-preset-guide-footnote">${t("skills.guide.footnote")}</p>
            ${statusLine("skillPresetGuideStatus", failure)}
            <div class="name-prompt-actions">
              ${button({ label: t("skills.guide.later"), look: "plain", onClick: () => answer("deferred") })}
              ${button({ label: t("skills.guide.browse"), onClick: () => answer("dismissed") })}
              ${button({ label: t("skills.guide.apply"), look: "main", busy: isApplying, onClick: apply })}
            </div>`,
          card,
        );
      draw();
      // Not the button: a blank that was meant for the composer would press it.
      return card;
    },
  });
  if (status === "dismissed") page.openSettingsPage("skills");
  await client.setSkillPresetGuideStatus(status);
}

/** Why not all of the preset is there, or null. */
async function applyPreset(presetId: string, page: OfferSurroundings): Promise<string | null> {
  if (page.anySessionRunning()) return t("toast.sessionSkillsBusy");
  const answer = await client.applySkillPreset(presetId);
  // An answer without a list of failures refuses the preset as a whole. The check before the call
  // covers sessions this page knows of, while the main process can still answer "BUSY".
  if (!("failed" in answer))
    return answer.error === "BUSY" ? t("toast.sessionSkillsBusy") : refusalSentence(answer);
  // Comes before the look at the failures, because some skills may have been enabled although
  // others failed.
  page.onSkillsChanged();
  if (answer.failed.length > 0) return whatFailed(answer.failed);
  showToast(t("toast.skillsPresetApplied", { count: answer.enabled.length }), "success");
  return null;
}

/** Names the skills, those with the same reason together. */
function whatFailed(failed: readonly SkillFailure[]): string {
  // The key is the finished sentence, not the error code. If skills a and b fail for one reason
  // and c for another, the map holds two entries, and the text has one part for a and b and one
  // for c.
  const names = new Map<string, string[]>();
  for (const failure of failed) {
    const reason = refusalSentence(failure);
    names.set(reason, [...(names.get(reason) ?? []), failure.name]);
  }
  const list = new Intl.ListFormat(getLocale(), { style: "narrow" });
  return [...names]
    .map(([reason, skills]) => t("skills.guide.failed", { skills: list.format(skills), reason }))
    .join(" ");
}
