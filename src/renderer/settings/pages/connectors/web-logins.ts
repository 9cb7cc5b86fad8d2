/*
 * Draws the stored web logins as a list and, below it, a form that adds a login or updates one.
 * What is typed lives in `typed`, outside the drawing functions, so it outlasts each redraw.
 * Submitting runs `save`, which guards and redraws around `store`; `store` sends the fields and
 * turns the answer into the status under the form. The list has its own source, `stored`, and is
 * read again after a save or a removal.
 */
import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { WebCredential } from "../../../../shared/channels/index.ts";
import { client, t } from "../../../base/index.ts";
import {
  button,
  form,
  lead,
  note,
  type Status,
  statusLine,
  type TextField,
  textField,
} from "../../sheet/controls.ts";
import type { PageContext, PageView } from "../../sheet/page.ts";
import { createStored } from "../../sheet/stored.ts";
import { removeAfterQuestion, tellOutcome } from "./outcome.ts";

const canSignIn = ({ loginUrl, username }: WebCredential) =>
  /^https?:\/\/./i.test(loginUrl) && username !== "";

/** The logins with which learned web systems are signed in to again. A site that is saved twice has one row. */
export function createWebLogins(context: PageContext): PageView {
  const stored = createStored<{ credentials: WebCredential[] }>(context, client.listWebCredentials);
  // The keys double as the names that `field` takes, so an input is tied to its entry by name and
  // the compiler checks it.
  const typed = { domain: "", loginUrl: "", username: "", password: "" };
  let isSaving = false;
  let status: Status | null = null;

  // The order of the checks decides which message wins: no domain, then a password that was not
  // stored, then a login that is still incomplete, then the plain outcome.
  async function store(): Promise<Status> {
    const { domain, loginUrl, username, password } = typed;
    if (!domain.trim()) return { kind: "error", text: () => t("settings.connectors.webCredNoDomain") };
    // The form starts empty, so a blank field must keep what is stored: else a new password would erase the rest.
    const login = {
      domain,
      loginUrl: loginUrl.trim() || undefined,
      username: username.trim() || undefined,
      password,
    };
    const answer = await client.saveWebCredential(login);
    // The login was accepted but its password was not kept. Returning here leaves the typed
    // password in the form for another try. A password of spaces alone does not count as typed.
    if (answer.ok && password.trim() && !answer.credential.secretSet) {
      const text = () => `${t("settings.connectors.webCredUnsealed")} ${t("connectors.reason.keyStore")}`;
      return { kind: "error", text };
    }
    if (answer.ok) typed.password = "";
    // Looks at the record that came back, not at the form, where a blank address may just mean
    // that the stored one is kept.
    if (answer.ok && !canSignIn(answer.credential))
      return { kind: "error", text: () => t("settings.connectors.webCredIncomplete") };
    return tellOutcome(answer, "settings.connectors.webCredSaved", "settings.connectors.webCredSaveFailed");
  }

  async function save(): Promise<void> {
    if (isSaving) return;
    // Set before the first wait, so a second submit during the request returns at once.
    isSaving = true;
    status = null;
    context.redraw();
    status = await store();
    isSaving = false;
    // Shows the outcome and frees the button before the list is read, so neither has to wait for
    // it.
    context.redraw();
    await stored.refresh();
  }

  async function remove(domain: string): Promise<void> {
    if (await removeAfterQuestion(domain, () => client.removeWebCredential(domain))) await stored.refresh();
  }

  // With no user name, `username && …` yields the empty string, and the note holds just the
  // sentence about the password. The `bdi` elements keep a name's writing direction from
  // reordering the text around it.
  function drawLogin({ domain, username, secretSet }: WebCredential) {
    const secret = t(`settings.connectors.${secretSet ? "webCredSecretSet" : "webCredNoSecret"}`);
    return html`<div class="connector-account settings-row" role="group" aria-label=${domain}>
      <div>
        <p class="settings-row-name"><bdi>${domain}</bdi></p>
        <p class="settings-note">${username && html`<bdi>${username}</bdi> · `}${secret}</p>
      </div>
      ${button({ label: t("settings.connectors.remove"), look: "danger", onClick: () => remove(domain) })}
    </div>`;
  }

  const empty = () => html`<div class="settings-row">${note(t("settings.connectors.webCredEmpty"))}</div>`;
  // Rows are keyed by `id`, so after a removal each remaining row keeps its own elements.
  const drawList = (
    logins: readonly WebCredential[],
  ) => html`<div id="webCredentialsList" class="settings-card">
    ${logins.length ? repeat(logins, ({ id }) => id, drawLogin) : empty()}
  </div>`;

  // The `id` is also the end of the label's text key: "webCredDomain" reads
  // `settings.connectors.webCredDomain`. `more` is spread last and can replace any of the
  // defaults.
  const field = (name: keyof typeof typed, id: string, more: Partial<TextField>) =>
    textField({
      id,
      label: t(`settings.connectors.${id}`),
      value: typed[name],
      // No redraw is needed: the input already shows the text, and the next draw takes it from
      // `typed`.
      onInput(value) {
        typed[name] = value;
      },
      ...more,
    });
  const hinted = (name: keyof typeof typed, id: string, more: Partial<TextField>) =>
    field(name, id, { placeholder: t(`settings.connectors.${id}Placeholder`), ...more });

  const drawFields = () => html`<div class="settings-pair">
      ${hinted("domain", "webCredDomain", { maxLength: 160 })}
      ${hinted("loginUrl", "webCredLoginUrl", { kind: "url" })}
    </div>
    <div class="settings-pair">
      ${field("username", "webCredUsername", { maxLength: 256 })}
      ${hinted("password", "webCredPassword", { kind: "password" })}
    </div>
    <div class="settings-actions">
      ${button({ id: "webCredSaveBtn", label: t("settings.connectors.webCredSave"), look: "main", busy: isSaving })}
    </div>
    ${statusLine("webCredStatus", status)}`;

  return {
    refresh: stored.refresh,
    // Only the list goes through `stored.draw`; the form stands outside it and does not depend on
    // the list having been read.
    draw: () => html`${lead(t("settings.connectors.webCredDesc"))}
      <h4>${t("settings.connectors.webCredList")}</h4>
      ${stored.draw(({ credentials }) => drawList(credentials))}
      <h4>${t("settings.connectors.webCredTitle")}</h4>
      <div class="settings-card">${form(save, drawFields())}</div>`,
  };
}
