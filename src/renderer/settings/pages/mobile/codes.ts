import { html, nothing } from "lit-html";
import type { PairingChallenge } from "../../../../shared/channels/index.ts";
import { getDateLocale, t } from "../../../base/index.ts";
import { note } from "../../sheet/controls.ts";

export type DirectCode = { code: string; password: string; expiresAt: string };

const codeBox = (id: string, label: string, code: string) =>
  html`${note(t(label))}<code id=${id} class="mobile-code" dir="ltr">${code}</code>`;

function expiry(id: string, expiresAt: string) {
  if (!expiresAt) return nothing;
  const time = new Date(expiresAt).toLocaleTimeString(getDateLocale(), { timeStyle: "short" });
  return html`<p id=${id} class="settings-note">${t("settings.mobilePairExpiry", { time })}</p>`;
}

export function drawChallenge({ qr, expiresAt }: PairingChallenge) {
  const title = t("settings.mobilePairScan");
  return html`<div id="mobilePairChallenge" class="settings-card"><div class="mobile-codes">
    <p class="settings-row-name">${title}</p>
    ${qr.image ? html`<img id="mobilePairQr" src=${qr.image} alt=${title} width="240" height="240" />` : nothing}
    ${codeBox("mobilePairCode", "settings.mobilePairCodeHint", `${qr.url}#${qr.token}`)}
    ${expiry("mobilePairExpiry", expiresAt)}
  </div></div>`;
}

export function drawDirectCode({ code, password, expiresAt }: DirectCode) {
  return html`<div id="mobilePairDirect" class="settings-card"><div class="mobile-codes">
    <p class="settings-row-name">${t("settings.mobilePairDirectTitle")}</p>
    ${codeBox("mobilePairDirectCode", "settings.mobilePairDirectCode", code)}
    ${codeBox("mobilePairDirectPassword", "settings.mobilePairDirectPassword", password)}
    ${expiry("mobilePairDirectExpiry", expiresAt)}
  </div></div>`;
}
