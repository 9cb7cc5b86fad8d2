/*
 * Offers a contact form as a settings page, with the fields, their reading and the drawing left to
 * a shared letter helper.
 */
import { html } from "lit-html";
import envelope from "lucide-static/icons/mail.svg?raw";
import { client } from "../../../base/index.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createLetter } from "./letter.ts";

export const contactPage: SettingsPage = {
  id: "contact",
  item: "help",
  group: "support",
  icon: envelope,
  // The page depends on the policy having "support" switched on.
  isOffered: (policy) => policy.isOn("support"),
  create,
};

function create(context: PageContext): PageView {
  const { read, line, message, draw } = createLetter("contact", context);
  // Fields are read when this is called, not when the form is drawn. The names must match those
  // given to line below, or a value would not be found.
  const send = () =>
    client.submitContact({
      name: read("Name"),
      email: read("Email"),
      company: read("Company"),
      phone: read("Phone"),
      subject: read("Subject"),
      message: read("Message"),
    });
  return {
    draw: () =>
      draw(
        html`<div class="settings-pair">${line("Name")}${line("Email")}</div>
          <div class="settings-pair">${line("Company")}${line("Phone")}</div>
          ${line("Subject")}${message()}`,
        send,
      ),
  };
}
