import close from "lucide-static/icons/x.svg?raw";
import type { StartupHealth } from "../../shared/channels/index.ts";
import { client, el, icon, t } from "../base/index.ts";

let banner: HTMLElement | null = null;

/**
 * Shows what the main process found broken at its start, before a message fails because of it. The button leads to
 * the diagnostics, where there are any.
 */
export function initStartupHealth(openSettingsPage?: (page: string) => void): void {
  client.onStartupHealth(({ issues }) => {
    const [first] = Array.isArray(issues) ? issues : [];
    if (first) showBanner(first, openSettingsPage);
  });
}

function showBanner(
  { message }: StartupHealth["issues"][number],
  openSettingsPage?: (page: string) => void,
): void {
  banner?.remove();
  const shown = el("div", "startup-health-banner always-on-top", { role: "alert" });
  banner = shown;
  const text = el("div", "startup-health-text");
  text.append(
    el("strong", "startup-health-title", { textContent: t("startupHealth.title") }),
    el("span", "startup-health-detail", { textContent: message, title: message, dir: "auto" }),
  );
  shown.append(text);
  if (openSettingsPage) {
    const onClick = () => {
      shown.remove();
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
    title: t("settings.close"),
    "aria-label": t("settings.close"),
    onClick: () => shown.remove(),
  });
  dismiss.append(icon(close));
  shown.append(dismiss);
  document.body.append(shown);
}
