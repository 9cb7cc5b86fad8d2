import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { PhoneGrant } from "../../../../shared/channels/index.ts";
import { createLatest, t } from "../../../base/index.ts";
import { note } from "../../sheet/controls.ts";
import { asksForSignIn, type PairingFailure } from "./failure.ts";

const SHOWN_ID_LENGTH = 12;

interface GrantListOptions {
  id: string;
  /** Text keys. */
  heading: string;
  empty: string;
  read(): Promise<{ ok: true; grants: PhoneGrant[] } | PairingFailure>;
  drawButtons(grantId: string): unknown;
  redraw(): void;
}

/** Rows keep their place and new ones come last, so that no other phone's button slips under the pointer. */
export function createGrantList({ id, heading, empty, read, drawButtons, redraw }: GrantListOptions) {
  const reads = createLatest();
  /** Null until the service has answered once. */
  let rows: PhoneGrant[] | null = null;
  let failure: PairingFailure | null = null;

  async function reload(): Promise<void> {
    const isCurrent = reads.begin();
    const answer = await read();
    if (!isCurrent()) return;
    failure = answer.ok ? null : answer;
    if (answer.ok) rows = inShownOrder(rows ?? [], answer.grants);
    else if (needsSignIn()) rows = null;
    redraw();
  }

  const needsSignIn = () => asksForSignIn(failure);

  function drawRow({ grantId, mobileDeviceId }: PhoneGrant) {
    const name = t("settings.mobilePairDevice", { id: mobileDeviceId.slice(0, SHOWN_ID_LENGTH) });
    return html`<div class="settings-row" role="group" aria-label=${name}>
      <div><p class="settings-row-name"><bdi>${name}</bdi></p></div>
      ${drawButtons(grantId)}
    </div>`;
  }

  function whyEmpty(): string {
    if (needsSignIn()) return "settings.mobilePairLoginRequired";
    if (failure) return "settings.loadFailed";
    return rows ? empty : "settings.loading";
  }

  return {
    reload,
    needsSignIn,
    draw: () => html`<h4 class="mobile-heading">${t(heading)}</h4>
      <div id=${id} class="settings-card">
        ${
          rows?.length
            ? repeat(rows, ({ grantId }) => grantId, drawRow)
            : html`<div class="settings-row">${note(t(whyEmpty()))}</div>`
        }
      </div>`,
  };
}

function inShownOrder(shown: readonly PhoneGrant[], grants: readonly PhoneGrant[]): PhoneGrant[] {
  const places = new Map(shown.map(({ grantId }, place) => [grantId, place]));
  const placeOf = ({ grantId }: PhoneGrant) => places.get(grantId) ?? shown.length;
  return [...grants].sort((one, other) => placeOf(one) - placeOf(other));
}
