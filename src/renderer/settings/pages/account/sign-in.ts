import { html, type TemplateResult } from "lit-html";
import type { Refusal } from "../../../../shared/channels/index.ts";
import { fieldsOf, withPlainDigits } from "../../../../shared/values/index.ts";
import { client, hasText, sentenceFor, t } from "../../../base/index.ts";
import { button, form, type Status, textField } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";

const DEFAULT_COOLDOWN_SECONDS = 60;
const SHORTEST_CODE = 4;
const LONGEST_CODE = 6;

/** The service's own codes come as they are, some of them only in its body. */
function accountErrorMessage(answer: Refusal, fallbackKey: string): Status {
  const code = String(answer.error || fieldsOf(fieldsOf(answer).json).code || "").trim();
  const key = `settings.accountError.${code}`;
  const text = () =>
    hasText(key) ? t(key) : (sentenceFor({ code, params: answer.params }) ?? t(fallbackKey));
  return { kind: "error", text };
}

/** The form in which a phone number gets a code, and the code signs in. */
export function createSignIn(
  { redraw }: PageContext,
  tell: (status: Status | null) => void,
  onSignedIn: (hasModels: boolean) => Promise<void>,
): { draw(): TemplateResult } {
  let phone = "";
  let code = "";
  let isSending = false;
  let isSigningIn = false;
  let cooldownEnd = 0;

  const secondsLeft = () => Math.max(0, Math.ceil((cooldownEnd - Date.now()) / 1000));

  function startSmsCooldown(seconds: number): void {
    cooldownEnd = Date.now() + Math.max(1, seconds) * 1000;
    const timer = setInterval(() => {
      if (secondsLeft() === 0) clearInterval(timer);
      redraw();
    }, 1000);
  }

  async function sendCode(): Promise<void> {
    isSending = true;
    tell(null);
    const answer = await client.sendAccountSmsCode(withPlainDigits(phone));
    isSending = false;
    if (!answer.ok) return tell(accountErrorMessage(answer, "settings.accountSendFailed"));
    const { cooldownSeconds, reusedActiveCode } = answer.json;
    startSmsCooldown(Number(cooldownSeconds) || DEFAULT_COOLDOWN_SECONDS);
    const key = reusedActiveCode ? "settings.accountSmsAlreadySent" : "settings.accountSmsSent";
    tell({ kind: "success", text: () => t(key) });
    document.getElementById("accountCodeInput")?.focus();
  }

  /** Its button is disabled until number and code are there, which also holds back Enter. */
  async function signIn(): Promise<void> {
    isSigningIn = true;
    tell(null);
    const answer = await client.loginAccountWithSms({ phone: withPlainDigits(phone), code });
    if (answer.ok) {
      code = "";
      await onSignedIn(answer.modelConfigReady);
    } else tell(accountErrorMessage(answer, "settings.accountLoginFailed"));
    isSigningIn = false;
    redraw();
  }

  function sendLabel(): string {
    if (isSending) return t("settings.accountSending");
    const seconds = secondsLeft();
    return seconds > 0 ? t("settings.accountSendSmsCooldown", { seconds }) : t("settings.accountSendSms");
  }

  const draw = () =>
    form(
      signIn,
      html`<div class="settings-pair is-inline">
          ${textField({
            id: "accountPhoneInput",
            kind: "tel",
            label: t("settings.accountPhone"),
            maxLength: 20,
            value: phone,
            onInput(value) {
              phone = value;
              redraw();
            },
          })}
          ${button({
            id: "accountSendSmsBtn",
            label: sendLabel(),
            onClick: sendCode,
            busy: isSending,
            disabled: !phone.trim() || secondsLeft() > 0,
          })}
        </div>
        ${textField({
          id: "accountCodeInput",
          kind: "one-time-code",
          label: t("settings.accountCode"),
          value: code,
          onInput(value) {
            code = withPlainDigits(value).replace(/\D/g, "").slice(0, LONGEST_CODE);
            redraw();
          },
        })}
        <div class="settings-actions">
          ${button({
            id: "accountLoginBtn",
            look: "main",
            label: t(isSigningIn ? "settings.accountLoggingIn" : "settings.accountLogin"),
            busy: isSigningIn,
            disabled: !phone.trim() || code.length < SHORTEST_CODE,
          })}
        </div>`,
    );
  return { draw };
}
