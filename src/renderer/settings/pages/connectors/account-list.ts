/*
 * Draws the saved mail accounts as rows and runs their errands, a test or a sign-in, as well as
 * their removal; a change is handed on to the form. A run notes itself in `running` and
 * `statuses`, which the drawing reads, so a redraw must follow whenever they change. Afterwards
 * the accounts are loaded again, since the state in a row comes from them and not from the answer.
 * The form uses the same `test`, so its outcome shows in the row too.
 */
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { PublicMailAccount } from "../../../../shared/channels/index.ts";
import { client, t } from "../../../base/index.ts";
import { button, note, type Status, statusLine } from "../../sheet/controls.ts";
import { type Answer, type Outcome, removeAfterQuestion, type Surroundings, tellOutcome } from "./outcome.ts";
import { providerName } from "./providers.ts";

/**
 * The names also make the text keys of the outcome: `test` needs `testOk` and `testFailed`, so a
 * new errand needs two such texts.
 */
const ERRANDS = {
  test: { call: (id: string) => client.testMailAccount(id), running: "settings.connectors.testing" },
  authorize: {
    call: (id: string) => client.authorizeMailAccount(id),
    running: "settings.connectors.authorizing",
  },
} satisfies Record<string, { call(id: string): Promise<Answer>; running: string }>;

type Errand = keyof typeof ERRANDS;

const STATUS_KEYS: Readonly<Record<PublicMailAccount["status"], string>> = {
  connected: "connected",
  untested: "untested",
  failed: "failed",
  configured: "configured",
  "needs-config": "needsConfig",
};

interface ListSurroundings extends Surroundings {
  /** Puts the account into the form. */
  change(account: PublicMailAccount): void;
}

export function createAccountList({ redraw, reloadAccounts, change }: ListSurroundings) {
  // Errand and account together, as in `test a`, so that a running test leaves the sign-in button
  // of its row, and the other rows, as they are.
  const running = new Set<`${Errand} ${string}`>();
  /** By account, so that the outcome of one is never taken for another's. */
  const statuses = new Map<string, Status>();

  async function run(errand: Errand, id: string): Promise<Outcome> {
    running.add(`${errand} ${id}`);
    statuses.set(id, { kind: "info", text: () => t(ERRANDS[errand].running) });
    redraw();
    const answer = await ERRANDS[errand].call(id);
    running.delete(`${errand} ${id}`);
    const outcome = tellOutcome(
      answer,
      `settings.connectors.${errand}Ok`,
      `settings.connectors.${errand}Failed`,
    );
    statuses.set(id, outcome);
    redraw();
    // The form reads the account's status once this resolves, so the fresh list must be there by
    // then.
    await reloadAccounts();
    return outcome;
  }

  async function remove({ id, account }: PublicMailAccount): Promise<void> {
    // True also when the removal failed, so the list is read again then too; only a kept account
    // skips it.
    if (await removeAfterQuestion(account, () => client.removeMailAccount(id))) await reloadAccounts();
  }

  function drawAccount(saved: PublicMailAccount) {
    const { id, label, account, provider, authType, status } = saved;
    const errandButton = (errand: Errand, name: string, look: "main" | "edged") =>
      button({
        label: t(`settings.connectors.${name}`),
        look,
        busy: running.has(`${errand} ${id}`),
        onClick: () => run(errand, id),
      });
    const authorize = () =>
      status === "connected"
        ? errandButton("authorize", "reauthorize", "edged")
        : errandButton("authorize", "authorize", "main");
    // A status that is missing or not in the table reads as `needsConfig`.
    const state = t(`settings.connectors.status.${STATUS_KEYS[status] ?? "needsConfig"}`);
    // An empty label gives way to the address.
    return html`<div class="connector-account" role="group" aria-label=${label || account}>
      <div class="settings-row">
        <div>
          <p class="settings-row-name"><bdi>${label || account}</bdi></p>
          <p class="settings-note"><bdi>${providerName(provider)}</bdi> · <bdi>${account}</bdi> · ${state}</p>
        </div>
        ${authType === "oauth2" ? authorize() : nothing} ${errandButton("test", "test", "edged")}
        ${button({ label: t("settings.connectors.change"), onClick: () => change(saved) })}
        ${button({ label: t("settings.connectors.remove"), look: "danger", onClick: () => remove(saved) })}
      </div>
      ${statusLine(`connectorStatus-${id}`, statuses.get(id) ?? null)}
    </div>`;
  }

  const empty = () => html`<div class="settings-row">${note(t("settings.connectors.empty"))}</div>`;
  return {
    test: (id: string) => run("test", id),
    draw: (accounts: readonly PublicMailAccount[]) =>
      html`<div id="connectorAccountsList" class="settings-card">
        ${accounts.length ? repeat(accounts, ({ id }) => id, drawAccount) : empty()}
      </div>`,
  };
}
