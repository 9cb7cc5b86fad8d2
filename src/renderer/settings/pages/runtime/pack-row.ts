/*
 * Draws one row of the pack list and words the failures of pack requests. A row combines the
 * stored pack with its passing activity, and the two together decide the controls: work under way
 * comes first, then a pack that is not installed, then one with a fixed source, and the remaining
 * packs can be repaired or uninstalled.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { RuntimePack, RuntimePackProgress } from "../../../../shared/channels/index.ts";
import { t } from "../../../base/index.ts";
import { button, note } from "../../sheet/controls.ts";

export interface PackActivity {
  readonly progress?: Pick<RuntimePackProgress, "phase" | "writtenBytes" | "totalBytes">;
  /** What the last check found wrong. */
  readonly fault?: string;
}

interface PackActions {
  install(): unknown;
  uninstall(): unknown;
}

/**
 * Maps error codes to the last part of a text key. Several codes may share a text:
 * PACK_DIGEST_MISSING and PACK_ARCHIVE_INVALID both end in "untrusted".
 */
const FAILURE_TEXTS: Readonly<Record<string, string>> = {
  NO_SERVICE_URL: "noService",
  PACK_DOWNLOAD_FAILED: "download",
  SERVICE_REQUEST_FAILED: "download",
  PACK_ADDRESS_INSECURE: "untrusted",
  PACK_DIGEST_MISSING: "untrusted",
  PACK_DIGEST_MISMATCH: "untrusted",
  PACK_ARCHIVE_INVALID: "untrusted",
  PACK_UNHEALTHY: "unhealthy",
  PACK_LOCATION_FIXED: "locationFixed",
  PACK_LOCATION_UNWRITABLE: "locationUnwritable",
};

/**
 * A code that is not in the table gets the text "other". The code is passed along as well, so that
 * a text can quote it.
 */
export const failureText = (code: string, name: string): string =>
  t(`settings.runtime.failure.${FAILURE_TEXTS[code] ?? "other"}`, { name, code });

export function drawPack(pack: RuntimePack, activity: PackActivity, actions: PackActions): TemplateResult {
  return html`<div class="settings-row" data-pack=${pack.id}>
    <div>
      <span class="settings-row-name">${pack.label}</span>
      ${note(t(`settings.runtime.pack.${pack.id}`))}
      ${activity.fault ? note(t("settings.runtime.fault", { reason: activity.fault })) : nothing}
    </div>
    <div class="settings-actions">${drawControls(pack, activity, actions)}</div>
  </div>`;
}

function drawControls(
  pack: RuntimePack,
  { progress, fault }: PackActivity,
  { install, uninstall }: PackActions,
) {
  // The pack's own flag covers an install for which this view holds no progress.
  if (progress || pack.installing) {
    const { writtenBytes = 0, totalBytes = 0 } = progress ?? {};
    // 50 of 200 bytes gives 25. With no total this is NaN, which is why the label uses it only
    // when totalBytes is above 0.
    const percent = Math.floor((100 * writtenBytes) / totalBytes);
    const label =
      totalBytes > 0 ? t("settings.runtime.downloading", { percent }) : t("settings.runtime.installing");
    return button({ label, busy: true, onClick: install });
  }
  if (!pack.installed)
    return button({ label: t("settings.runtime.install", { size: pack.sizeEstimate }), onClick: install });
  // These two sources get a pill instead of buttons, so they offer neither repair nor uninstall. A
  // fault only takes away the "is-on" look.
  if (pack.source === "system" || pack.source === "bundled")
    return html`<span class="settings-pill ${fault ? "" : "is-on"}">${t(`settings.runtime.source.${pack.source}`)}</span>`;
  return [
    fault ? button({ label: t("settings.runtime.repair"), onClick: install }) : nothing,
    button({ label: t("settings.runtime.uninstall"), look: "danger", onClick: uninstall }),
  ];
}
