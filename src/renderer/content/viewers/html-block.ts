import type { LooseRecord } from "../../../shared/values/index.ts";
import { el, localFilePathFromUrl, t } from "../../base/index.ts";
import { createRevealButton } from "../reveal-button.ts";
import { blockName, copyPathButton, firstText } from "./block-fields.ts";
import { openFileButton } from "./file-button.ts";
import { buildPreviewDocument } from "./html-preview.ts";
import { readLocalText } from "./local-text.ts";

/** A web page that an answer brings. Nothing in it runs, and it can't leave its frame. */
export function renderHtmlBlock(block: LooseRecord): HTMLElement {
  const name = blockName(block);
  const path = firstText(block, "path");
  const url = firstText(block, "url");
  const given = firstText(block, "html", "text") || decodeBase64Text(firstText(block, "data"));
  const section = el("section", "assistant-renderer-block assistant-renderer-html");
  const header = el("header", "renderer-header");
  const title = el("strong", "renderer-title", { fileName: name, title: path || name });
  header.append(title, createRevealButton(path), copyPathButton(block));
  if (path) header.append(openFileButton(path, "btn btn-edged"));
  section.append(header);
  if (!given && !path && /^https?:/i.test(url)) {
    // A page on the web is a matter for the browser.
    section.append(el("a", "renderer-web-address", { href: url, textContent: url, dir: "ltr" }));
    return section;
  }
  void fill(section, { name, given, location: path || url, source: firstText(block, "source") });
  return section;
}

async function fill(
  section: HTMLElement,
  { name, given, location, source }: Readonly<Record<"name" | "given" | "location" | "source", string>>,
): Promise<void> {
  const page = given || (localFilePathFromUrl(location) ? await readLocalText(location) : "");
  // What its scripts write would be missing here, and it would look like a page gone wrong.
  const isTemplate = !given && page && isProgramsTemplate(page);
  // Like other code, it is a means to an end, unless the answer speaks of it.
  if (isTemplate && source && !source.includes("assistant_text")) section.hidden = true;
  if (isTemplate || (!given && page && runsScripts(page))) {
    const note = t(isTemplate ? "renderer.htmlIsTemplate" : "renderer.htmlNeedsBrowser");
    section.append(el("p", "renderer-note", { textContent: note }));
    return;
  }
  const frame = el("iframe", "renderer-html-frame", {
    title: name,
    // Without any permission: no scripts, forms, windows or downloads, and an origin of its own.
    sandbox: "",
    referrerpolicy: "no-referrer",
  });
  section.append(frame, el("p", "renderer-note", { textContent: t("renderer.htmlSandboxed") }));
  const shown = page ?? messagePage(t("renderer.htmlPreviewFailed"));
  frame.srcdoc = await buildPreviewDocument(shown || messagePage(t("renderer.htmlPreviewEmpty")), location);
}

/** A script of another type is data, such as what a page tells search engines. */
const runsScripts = (page: string): boolean =>
  new DOMParser()
    .parseFromString(page, "text/html")
    .querySelector('script:is(:not([type]), [type=""], [type="module" i], [type$="javascript" i])') !== null;

/** Whether loops and conditions stand in its text that a program has yet to run. A letter with gaps for names can be looked at. */
function isProgramsTemplate(page: string): boolean {
  const { body } = new DOMParser().parseFromString(page, "text/html");
  for (const quoted of body.querySelectorAll("code, pre, script, style")) quoted.remove();
  return /\{%.+?%\}|<%.+?%>|\{\{#.+?\}\}/s.test(body.textContent);
}

function messagePage(message: string): string {
  return el("p", "", { textContent: message, style: "font-family: system-ui; color: #56574f" }).outerHTML;
}

function decodeBase64Text(data: string): string {
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(data), (char) => char.charCodeAt(0)));
  } catch {
    return "";
  }
}
