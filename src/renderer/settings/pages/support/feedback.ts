/*
 * Offers the feedback form as a settings page and gathers what is sent from it. The letter holds
 * the typed texts and runs the request, the screenshot store holds the images, and the chosen
 * category lives here. A click on send goes through the letter's check first, which then calls
 * back into send. Images arrive by file chooser or paste, and both end in the same store.
 */
import { html } from "lit-html";
import speechBubble from "lucide-static/icons/message-square.svg?raw";
import { client, t } from "../../../base/index.ts";
import { labelled, select } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createLetter } from "./letter.ts";
import { createScreenshots, readScreenshot } from "./screenshots.ts";

export const feedbackPage: SettingsPage = {
  id: "feedback",
  item: "help",
  group: "support",
  icon: speechBubble,
  isOffered: (policy) => policy.isOn("support"),
  create,
};

const CATEGORIES = ["bug", "feature", "ux", "other"] as const;

function create(context: PageContext): PageView {
  const letter = createLetter("feedback", context);
  const screenshots = createScreenshots(context.redraw, (key) => letter.tell("error", key));
  let category: string = CATEGORIES[0];

  async function send() {
    // This list is held from before the request until after it, so that on success just these
    // images are removed. One that is added during the wait stays for the next feedback.
    const sent = screenshots.pending();
    const answer = await client.submitFeedback({
      name: letter.read("Name") || t("settings.feedback.defaultName"),
      email: letter.read("Email"),
      category,
      subject: `${t("settings.feedback.subjectPrefix")}: ${category}`,
      message: letter.read("Message"),
      attachments: await Promise.all(sent.map(readScreenshot)),
    });
    // After a refused answer the category and the images stay as they are, so that the user can
    // try again. A screenshot that cannot be read makes send reject, which the letter reports as a
    // failure.
    if (answer.ok) {
      category = CATEGORIES[0];
      screenshots.remove(sent);
    }
    return answer;
  }

  function takePastedImages({ clipboardData }: ClipboardEvent): void {
    // Pasted text has no image files, so the list is empty and the paste goes on as usual without
    // a redraw.
    const images = [...(clipboardData?.files ?? [])].filter(({ type }) => type.startsWith("image/"));
    if (images.length > 0) screenshots.addFeedbackFiles(images);
  }

  function draw() {
    const choice = select({
      id: "feedbackCategory",
      options: CATEGORIES.map((value) => ({ value, label: t(`settings.feedbackCategory.${value}`) })),
      value: category,
      onChange(value) {
        category = value;
      },
    });
    const fields = html`${labelled("feedbackCategory", t("settings.feedbackCategory"), choice)}
      <div class="settings-pair">${letter.line("Name", "settings.feedbackName")}${letter.line("Email")}</div>
      ${letter.message()}${screenshots.draw()}`;
    return html`<div class="feedback-page" @paste=${takePastedImages}>${letter.draw(fields, send)}</div>`;
  }
  return { draw, fileTaker: () => screenshots.addFeedbackFiles };
}
