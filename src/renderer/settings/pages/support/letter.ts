/*
 * Keeps the state of one support form and sends it. Input handlers store the texts without a
 * redraw, submit checks them, and the caller's send function makes the request from what read
 * returns. The outcome comes back as a status line that tell sets and draw shows. The kind is part
 * of the element ids and text keys, so two forms can share this code.
 */
import { html, type TemplateResult } from "lit-html";
import { FEEDBACK_LIMITS, type SubmitAnswer } from "../../../../shared/channels/index.ts";
import { $, showToast, t } from "../../../base/index.ts";
import { button, form, lead, type Status, statusLine, textArea, textField } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";
import "./texts/index.ts";

const LONGEST = { Name: 120, Email: 160, Company: 160, Phone: 80, Subject: 160 };

type Field = keyof typeof LONGEST | "Message";

/** What the feedback and the contact form share: the typed texts, their check, and the one request at a time. */
export function createLetter(kind: "feedback" | "contact", { redraw }: PageContext) {
  let typed: Partial<Record<Field, string>> = {};
  let status: Status | null = null;
  let faulty: Field | undefined;
  let isSending = false;
  const statusId = `${kind}FormStatus`;
  // The check and the request get trimmed text, while the field itself is drawn from the raw text.
  // A message of spaces therefore counts as empty.
  const read = (field: Field) => (typed[field] ?? "").trim();

  function tell(look: Status["kind"], key: string): void {
    // The text is a function, so the key is translated when the status is drawn and not when it is
    // set.
    status = { kind: look, text: () => t(key) };
    redraw();
  }

  // Gives the first fault in the order of the form, as one field at a time gets the focus. A
  // missing name is a fault in the contact form only, since feedback puts a default name in its
  // place.
  function firstFaultyField(): Field | undefined {
    if (kind === "contact" && !read("Name")) return "Name";
    if (!FEEDBACK_LIMITS.emailForm.test(read("Email"))) return "Email";
    return read("Message").length < FEEDBACK_LIMITS.shortestMessage ? "Message" : undefined;
  }

  async function submit(send: () => Promise<SubmitAnswer>): Promise<void> {
    // A form can also be submitted without its button, so a second request is stopped here and not
    // just by the busy look.
    if (isSending) return;
    faulty = firstFaultyField();
    if (faulty) {
      $(`${kind}${faulty}`)?.focus();
      return tell("error", `settings.${kind}.required`);
    }
    // Each input replaces the typed object and never changes it. The same object after the wait
    // thus means that nothing was typed in between, and a different one keeps the whole draft.
    const sent = typed;
    isSending = true;
    status = null;
    redraw();
    // A rejection becomes null, so that the lines below always run and the form does not stay
    // busy. Null then ends in the same message as an ordinary refusal.
    const answer = await send().catch((error: unknown) => {
      console.warn("[settings] not sent:", error);
      return null;
    });
    isSending = false;
    // Without a service address another try would not help, so this case gets a warning of its
    // own.
    if (answer && !answer.ok && answer.error === "NO_SERVICE_URL")
      return tell("warning", `settings.${kind}.needsService`);
    if (!answer?.ok) return tell("error", `settings.${kind}.failed`);
    // Words that were typed during the wait have not been sent.
    if (typed === sent) typed = {};
    showToast(t(`settings.${kind}.success`), "success");
    tell("success", `settings.${kind}.success`);
  }

  // Ties a field to its text and, if it is the faulty one, to the id of the status line that
  // explains the fault.
  const bound = (field: Field, labelKey: string) => ({
    id: `${kind}${field}`,
    label: t(labelKey),
    value: typed[field] ?? "",
    faultToldBy: faulty === field ? statusId : undefined,
    onInput(value: string) {
      typed = { ...typed, [field]: value };
    },
  });

  return {
    read,
    tell,
    line: (field: keyof typeof LONGEST, labelKey = `settings.support${field}`) =>
      textField({
        ...bound(field, labelKey),
        kind: field === "Email" ? "code" : "words",
        maxLength: LONGEST[field],
      }),
    message: () =>
      textArea({ ...bound("Message", `settings.${kind}Message`), maxLength: FEEDBACK_LIMITS.longestMessage }),
    draw(fields: unknown, send: () => Promise<SubmitAnswer>): TemplateResult {
      const label = t("settings.supportSend");
      const content = html`${fields}${statusLine(statusId, status)}
        <div class="settings-actions">${button({ id: `${kind}SubmitBtn`, label, look: "main", busy: isSending })}</div>`;
      return html`${lead(t(`settings.${kind}Desc`))}
        <div id="${kind}Form" class="settings-card">${form(() => submit(send), content)}</div>`;
    },
  };
}
