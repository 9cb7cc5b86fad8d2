import { html, nothing } from "lit-html";
import type { MailAccountInput, MailProvider, PublicMailAccount } from "../../../../shared/channels/index.ts";
import { client, t } from "../../../base/index.ts";
import {
  button,
  form,
  labelled,
  note,
  type Status,
  select,
  statusLine,
  type TextField,
  textField,
} from "../../sheet/controls.ts";
import { type Answer, type Outcome, type Surroundings, tellOutcome } from "./outcome.ts";
import { PROVIDERS, providerName } from "./providers.ts";
import { createServerFields, type TypedServers } from "./server-fields.ts";

interface FormSurroundings extends Surroundings {
  accounts(): readonly PublicMailAccount[];
  test(id: string): Promise<Outcome>;
}

/**
 * An account stays in the form until its servers let it in, so that a mistyped address or password can be mended. The
 * next address is another account then, with names of its own: a colleague's mail must not go out in the name of the
 * first. An address that is saved already always means its account.
 */
export function createAccountForm({ redraw, reloadAccounts, accounts, test }: FormSurroundings) {
  const typed = {
    ...{ email: "", secret: "" },
    ...{ oauthClientId: "", oauthClientSecret: "", oauthTenantId: "" },
  };
  let typedNames: { label?: string; senderName?: string } = {};
  let provider: MailProvider = "imap-smtp";
  /** What is being changed: the account that was saved last, or one that the user has chosen for that. */
  let formAccount = { id: "", isChosen: false };
  let isSaving = false;
  let testing: Promise<void> | undefined;
  let status: Status | null = null;
  const address = () => typed.email.trim();
  const accountInForm = () =>
    accounts().find(
      ({ id, status }) => id === formAccount.id && (formAccount.isChosen || status !== "connected"),
    );
  const savedAccount = () =>
    accounts().find(
      (saved) => saved.provider === provider && saved.account.toLowerCase() === address().toLowerCase(),
    ) ?? accountInForm();
  /** An account without a name of its own is called by its address, which may be the mistyped one. */
  const nameOf = (name: keyof typeof typedNames) => {
    const saved = savedAccount();
    const savedName = saved?.[name] === saved?.account ? "" : saved?.[name];
    return typedNames[name] ?? savedName ?? "";
  };
  const servers = createServerFields(address, savedAccount, redraw);

  async function discover(): Promise<void> {
    if (provider === "imap-smtp") await servers.discover();
  }

  function request(): MailAccountInput {
    const saved = savedAccount();
    const basics = {
      ...(saved && { id: saved.id }),
      ...{ provider, label: nameOf("label").trim(), account: address() },
      senderName: nameOf("senderName").trim(),
    };
    if (provider !== "imap-smtp") {
      const clientSecret = provider === "gmail" ? typed.oauthClientSecret.trim() : "";
      const oauth = {
        clientId: typed.oauthClientId.trim(),
        tenantId: typed.oauthTenantId.trim(),
        ...(clientSecret && { clientSecret }),
      };
      // The form starts empty, so a blank client ID must keep the stored one.
      return saved && !oauth.clientId ? basics : { ...basics, oauth };
    }
    return {
      ...basics,
      secret: typed.secret.trim(),
      imap: servers.serverOf("imap"),
      smtp: servers.serverOf("smtp"),
    };
  }

  async function save(): Promise<void> {
    if (isSaving) return;
    isSaving = true;
    redraw();
    // Only then is it known whether another address corrects the account or is the next one.
    await testing;
    status = null;
    redraw();
    await discover();
    const answer: Answer = await client.saveMailAccount(request());
    const { secret } = typed;
    let typedServers: TypedServers | undefined;
    if (answer.ok) {
      typed.secret = "";
      typed.oauthClientSecret = "";
      // Else a second save would not find the account of the first.
      await reloadAccounts();
      formAccount = { id: savedAccount()?.id ?? "", isChosen: false };
      typedServers = servers.forgetTyped();
      typedNames = {};
    } else if (answer.reason === "host" || answer.reason === "port") servers.open();
    isSaving = false;
    status = tellOutcome(answer, "settings.connectors.saved", "settings.connectors.saveFailed");
    redraw();
    if (!typedServers) return;
    testing = testSaved(secret, typedServers);
    await testing;
  }

  /**
   * The row of the account shows it too, but may be out of sight. What was typed comes back when the test fails, to go
   * along with the correction, but for a password that the server has refused.
   */
  async function testSaved(secret: string, typedServers: TypedServers): Promise<void> {
    const saved = savedAccount();
    if (saved?.authType !== "password") return;
    const savedStatus = status;
    const tested = await test(saved.id);
    // The user may have gone on to the next account.
    if (status !== savedStatus || tested.kind !== "error") return;
    const text = () => `${t("settings.connectors.saved")} ${tested.text()}`;
    status = { kind: "error", text };
    if (tested.reason !== "login") typed.secret ||= secret;
    servers.typeAgain(typedServers);
    redraw();
  }

  const field = (name: keyof typeof typed, id: string, more: Partial<TextField>) =>
    textField({
      id,
      label: t(`settings.connectors.${name}`),
      value: typed[name],
      onInput(value) {
        typed[name] = value;
        redraw();
      },
      ...more,
    });

  const nameField = (name: keyof typeof typedNames, id: string, placeholder: string) =>
    textField({
      ...{ id, placeholder, label: t(`settings.connectors.${name}`), value: nameOf(name) },
      kind: "words",
      maxLength: 80,
      onInput(value) {
        typedNames[name] = value;
      },
    });

  function drawSecret() {
    const kind = servers.config()?.secretKind;
    const named = kind === "app-password" ? "connectors.secretAppPassword" : "connectors.secretMailPassword";
    return field("secret", "connectorAccountSecret", {
      kind: "password",
      placeholder: t("settings.connectors.secretPlaceholder"),
      ...(kind && { label: t(named) }),
    });
  }

  const drawOAuth =
    () => html`${provider === "gmail" ? note(t("settings.connectors.gmailHint", { provider: providerName("imap-smtp") })) : nothing}
    ${note(t("settings.connectors.oauthHint"))}
    <div id="connectorOauthFields" class="settings-pair">
      ${field("oauthClientId", "connectorOauthClientId", { maxLength: 256 })}
      ${
        provider === "gmail"
          ? field("oauthClientSecret", "connectorOauthClientSecret", {
              kind: "password",
              placeholder: t("settings.connectors.secretPlaceholder"),
            })
          : field("oauthTenantId", "connectorOauthTenantId", { maxLength: 160 })
      }
    </div>`;

  /** Microsoft writes the name of its own records. */
  const drawSenderName = () =>
    nameField("senderName", "connectorSenderName", t("settings.connectors.senderNamePlaceholder"));

  function drawProvider() {
    const id = "connectorProviderSelect";
    const options = PROVIDERS.map((value) => ({ value, label: providerName(value) }));
    const onChange = (value: string) => {
      provider = PROVIDERS.find((known) => known === value) ?? "imap-smtp";
      redraw();
      return discover();
    };
    return labelled(
      id,
      t("settings.connectors.provider"),
      select({ id, options, value: provider, onChange }),
    );
  }

  function drawFields() {
    const inForm = accountInForm();
    // Its test is about to tell whether it stays.
    const changed = inForm?.status === "untested" ? undefined : inForm;
    return html`${note(t("settings.connectors.mailDesc"))}
    ${changed ? note(t("settings.connectors.changing", { account: changed.account })) : nothing}
    <div class="settings-pair">
      ${drawProvider()}
      ${nameField("label", "connectorAccountLabel", t("settings.connectors.labelPlaceholder"))}
    </div>
    <div class="settings-pair">
      <div @focusout=${discover}>${field("email", "connectorAccountEmail", { maxLength: 160 })}</div>
      ${provider === "imap-smtp" || provider === "gmail" ? drawSenderName() : nothing}
    </div>
    ${provider === "imap-smtp" ? html`${servers.draw()}${drawSecret()}` : drawOAuth()}
    <div class="settings-actions">
      ${button({ id: "connectorSaveAccountBtn", label: t("settings.connectors.save"), look: "main", busy: isSaving })}
      ${changed ? button({ label: t("settings.connectors.addAnother"), look: "plain", onClick: () => fill() }) : nothing}
    </div>
    ${statusLine("connectorSettingsStatus", status)}`;
  }

  /** Without an account, for a new one. */
  function fill(account?: PublicMailAccount): void {
    provider = account?.provider ?? provider;
    formAccount = { id: account?.id ?? "", isChosen: true };
    testing = undefined;
    Object.assign(typed, { email: account?.account ?? "", secret: "", oauthClientSecret: "" });
    typedNames = {};
    servers.forgetTyped();
    status = null;
    redraw();
    document.getElementById("connectorAccountLabel")?.focus();
  }

  return { change: fill, draw: () => html`<div class="settings-card">${form(save, drawFields())}</div>` };
}
