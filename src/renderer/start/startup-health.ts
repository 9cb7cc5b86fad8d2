import close from "lucide-static/icons/x.svg?raw";
import type { StartupHealth } from "../../shared/channels/index.ts";
import { client, el, icon, placeAboveConversation, sentenceFor, t } from "../base/index.ts";
import { timeInWords } from "../conversation/index.ts";
import { storedFileLabel } from "./stored-file.ts";

type Issue = StartupHealth["issues"][number];

let banner: HTMLElement | null = null;
/** What the user has closed stays closed for as long as it lasts, and shows again when it comes back. */
let dismissed = new Set<string>();

const keyOf = ({ id, code, file, message }: Issue) => `${id} ${code ?? message} ${file}`;

/**
 * Shows what the main process found broken, before a message fails because of it. Each report replaces the one before.
 * The button leads to the diagnostics, where there are any.
 */
export function initStartupHealth(openSettingsPage?: (page: string) => void): void {
  client.onStartupHealth(({ issues }) => {
    if (!Array.isArray(issues)) return;
    dismissed = new Set(issues.map(keyOf).filter((key) => dismissed.has(key)));
    banner?.remove();
    const open = issues.filter((issue) => !dismissed.has(keyOf(issue)));
    if (open.length > 0) showBanner(open, openSettingsPage);
  });
}

/** Of the checks the first says enough, since the diagnostics list the others. Nothing else tells of stored data. */
function sentencesOf(issues: readonly Issue[]): string[] {
  const firstCheck = issues.find(({ file }) => file === undefined);
  const told = issues.filter((issue) => issue === firstCheck || issue.file !== undefined);
  const sentences = told.map(
    ({ code = "", params, file, message }) => sentenceFor({ code, params: inWords(params, file) }) ?? message,
  );
  return [...new Set(sentences)];
}

const inWords = (params: Issue["params"], file = ""): Issue["params"] => ({
  ...params,
  ...(params?.file && { file: storedFileLabel(file, String(params.file)) }),
  ...(params?.dueAt && { time: timeInWords(String(params.dueAt)) }),
});

function showBanner(issues: readonly Issue[], openSettingsPage?: (page: string) => void): void {
  const shown = el("div", "startup-health-banner", { role: "alert" });
  banner = shown;
  const dismissAll = () => {
    for (const issue of issues) dismissed.add(keyOf(issue));
    shown.remove();
  };
  const text = el("div", "startup-health-text");
  // Whoever closes the application stops its tasks. Nothing is broken then, and the diagnostics would find nothing.
  const isBroken = issues.some(({ code }) => !code?.endsWith("_CUT_OFF"));
  if (isBroken) text.append(el("strong", "startup-health-title", { textContent: t("startupHealth.title") }));
  text.append(
    ...sentencesOf(issues).map((textContent) =>
      el("span", "startup-health-detail", { textContent, dir: "auto" }),
    ),
  );
  shown.append(text);
  if (isBroken && openSettingsPage) {
    const onClick = () => {
      dismissAll();
      openSettingsPage("diagnostics");
    };
    shown.append(
      el("button", "btn btn-edged startup-health-action", {
        type: "button",
        textContent: t("startupHealth.action"),
        onClick,
      }),
    );
  }
  const dismiss = el("button", "icon-btn startup-health-close", {
    type: "button",
    title: t("common.close"),
    "aria-label": t("common.close"),
    onClick: dismissAll,
  });
  dismiss.append(icon(close));
  shown.append(dismiss);
  placeAboveConversation(shown);
}
