import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { MailAutoconfig, MailEndpoint, PublicMailAccount } from "../../../../shared/channels/index.ts";
import { withPlainDigits } from "../../../../shared/values/index.ts";
import { client, t } from "../../../base/index.ts";
import { button, inputOf, note, textField } from "../../sheet/controls.ts";

type Protocol = "imap" | "smtp";
type Fields = { host: string; port: string; secure: boolean };
export type TypedServers = Readonly<Record<Protocol, Partial<Fields>>>;

const DEFAULT_PORTS = { imap: 993, smtp: 465 };
const domainOf = (address: string): string => address.slice(address.indexOf("@") + 1).toLowerCase();
const FIELD_IDS = { imap: "connectorImap", smtp: "connectorSmtp" };

/**
 * The two servers of an account. What was found counts only for the address that it was found for, and what the user
 * typed, now or when the account was saved, stands above it: a password must never go to the servers of an address
 * that was corrected since.
 */
export function createServerFields(
  currentAddress: () => string,
  savedAccount: () => PublicMailAccount | undefined,
  redraw: () => void,
) {
  const lookUps = new Map<string, Promise<void>>();
  const found = new Map<string, MailAutoconfig>();
  const typed: Record<Protocol, Partial<Fields>> = { imap: {}, smtp: {} };
  let isOpen = false;

  const config = () => found.get(currentAddress());
  const savedServers = () => {
    const saved = savedAccount();
    const isOfDomain = saved && domainOf(saved.account) === domainOf(currentAddress());
    return isOfDomain && saved.authType === "password" ? saved : undefined;
  };
  function fieldsOf(protocol: Protocol): Fields {
    const known = savedServers() ?? config();
    const { host = "", port = DEFAULT_PORTS[protocol], secure = true } = known?.[protocol] ?? {};
    return { host, port: String(port), secure, ...typed[protocol] };
  }

  async function lookUp(address: string): Promise<void> {
    const answer = await client.autodiscoverMailAccount(address);
    if (answer.ok) found.set(address, answer.config);
    else lookUps.delete(address);
    const entered = document.activeElement;
    const former = entered instanceof HTMLInputElement ? entered.value : "";
    redraw();
    // Who was about to type into the empty field would add to the name that has just appeared there.
    if (entered instanceof HTMLInputElement && entered.value !== former) entered.select();
  }

  function drawServer(protocol: Protocol) {
    const id = FIELD_IDS[protocol];
    const fields = fieldsOf(protocol);
    const field = (name: "host" | "port", suffix: string) =>
      textField({
        id: `${id}${suffix}`,
        label: t(
          suffix === "Host" ? `settings.connectors.${protocol}Host` : `settings.connectors.${protocol}Port`,
        ),
        value: fields[name],
        onInput(value) {
          typed[protocol][name] = value;
          redraw();
        },
      });
    const setSecure = (event: Event) => {
      typed[protocol].secure = inputOf(event).checked;
    };
    return html`<div class="connector-server">
      ${field("host", "Host")}${field("port", "Port")}
      <label class="connector-tls">
        <input id="${id}Secure" type="checkbox" .checked=${live(fields.secure)} @change=${setSecure} />
        ${t(`settings.connectors.${protocol}Tls`)}
      </label>
    </div>`;
  }

  function drawSummary() {
    const known = config();
    if (!known) return note(t("connectors.autoHint"));
    const isTyped = typed.imap.host !== undefined || typed.smtp.host !== undefined;
    const isGuess = known.source === "guess" && !savedServers() && !isTyped;
    const key = isGuess ? "connectors.autoGuess" : "connectors.autoSummary";
    return html`${note(t(key, { imap: fieldsOf("imap").host, smtp: fieldsOf("smtp").host }))}${drawTip(known)}`;
  }

  function toggle(): void {
    isOpen = !isOpen;
    redraw();
  }

  return {
    config,
    /** Asks once for each address. Resolves when its servers are known, or cannot be had. */
    async discover(): Promise<void> {
      const address = currentAddress();
      if (!/^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(address)) return;
      if (!lookUps.has(address)) lookUps.set(address, lookUp(address));
      await lookUps.get(address);
    },
    serverOf(protocol: Protocol): MailEndpoint {
      const { host, port, secure } = fieldsOf(protocol);
      // A port that is no number must arrive as one that is refused.
      return {
        host: host.trim(),
        port: port.trim() ? Number(withPlainDigits(port)) || -1 : DEFAULT_PORTS[protocol],
        secure,
      };
    },
    open() {
      isOpen = true;
    },
    /** They are kept with the account now, and must not get the password of the next one. */
    forgetTyped(): TypedServers {
      const former = { ...typed };
      typed.imap = {};
      typed.smtp = {};
      return former;
    },
    /** What was typed since stands above it. */
    typeAgain(former: TypedServers) {
      typed.imap = { ...former.imap, ...typed.imap };
      typed.smtp = { ...former.smtp, ...typed.smtp };
    },
    draw: () => html`<div id="connectorAutoGuidance" class="connector-guidance">
        <div>${drawSummary()}</div>
        ${button({ id: "connectorManualServerBtn", label: t("connectors.manualServer"), onClick: toggle })}
      </div>
      ${
        isOpen
          ? html`<div id="connectorImapFields" class="connector-servers">
              ${drawServer("imap")}${drawServer("smtp")}${note(t("connectors.tlsHint"))}
            </div>`
          : nothing
      }`,
  };
}

function drawTip({ secretKind, guidance, oauthProvider }: MailAutoconfig) {
  // Microsoft's servers refuse every password.
  if (oauthProvider === "outlook") return note(t("connectors.useOutlook"));
  if (secretKind !== "app-password" && !guidance) return nothing;
  const link = /^https?:\/\//i.test(guidance?.url ?? "")
    ? html`<a href=${guidance?.url} target="_blank" rel="noopener noreferrer">${t("connectors.viewGuide")}</a>`
    : nothing;
  const tip = t(guidance ? `connectors.guidance.${guidance.id}` : "connectors.appPasswordTip");
  return html`<p class="settings-note">${tip} ${link}</p>`;
}
