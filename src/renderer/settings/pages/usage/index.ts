import { html, nothing } from "lit-html";
import chart from "lucide-static/icons/chart-column.svg?raw";
import type { UsageDay, UsageOverview } from "../../../../shared/channels/index.ts";
import { client, showToast, t } from "../../../base/index.ts";
import { copyText } from "../../../content/index.ts";
import { formatTokenCount } from "../../../live-turn/index.ts";
import { button, note } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createStored } from "../../sheet/stored.ts";
import "./texts/index.ts";
import "./usage.css";

export const usagePage: SettingsPage = {
  id: "usage",
  group: "support",
  icon: chart,
  isOffered: (policy) => policy.isOn("usage"),
  create,
};

const COLUMNS = ["colDate", "colTokens", "colInOut", "colCost"];

const tokens = (count: number) => formatTokenCount(count) || "0";

function formatCostRmb(cost: number): string {
  return cost > 0 && cost < 0.01 ? "< ¥0.01" : `¥${cost.toFixed(2)}`;
}

async function copyDeviceId(deviceId: string): Promise<void> {
  if (await copyText(deviceId)) showToast(t("settings.usage.deviceIdCopied"), "success");
  else showToast(t("common.copyFailed"), "warning");
}

/** Without a service these figures are all there is, and nothing has gone wrong. */
function sourceNote({ source, serverError }: UsageOverview): unknown {
  if (source === "server") return nothing;
  return note(
    t(serverError === "NO_SERVICE_URL" ? "settings.usage.localOnly" : "settings.usage.localFallback"),
  );
}

const dayRow = (day: UsageDay, isToday: boolean) => html`<tr class=${isToday ? "is-today" : ""}>
  <th scope="row">${isToday ? t("settings.usage.today") : html`<bdi>${day.date}</bdi>`}</th>
  <td>${tokens(day.totalTokens)}</td>
  <td><bdi>${tokens(day.inputTokens)}</bdi> / <bdi>${tokens(day.outputTokens)}</bdi></td>
  <td><bdi dir="ltr">${formatCostRmb(day.costRmb)}</bdi></td>
</tr>`;

function draw(overview: UsageOverview): unknown {
  const { deviceId, summary } = overview;
  const { today, history, rangeTotals, historyDays: days } = summary;
  const inOut = { input: tokens(today.inputTokens), output: tokens(today.outputTokens) };
  // The total is rounded, and would read as nothing above days that cost a little.
  const cost = rangeTotals.costRmb || history.reduce((sum, day) => sum + day.costRmb, today.costRmb);
  const range = { days, tokens: tokens(rangeTotals.totalTokens), cost: formatCostRmb(cost) };
  return html`<div id="usageDataSource">${sourceNote(overview)}</div>
    <div id="usageTodayStats">
      <div class="settings-card">
        <span>${t("settings.usage.tokensToday")}</span><strong>${tokens(today.totalTokens)}</strong>
        <span>${t("settings.usage.inOut", inOut)}</span>
      </div>
      <div class="settings-card">
        <span>${t("settings.usage.costToday")}</span><strong><bdi dir="ltr">${formatCostRmb(today.costRmb)}</bdi></strong>
        <span>${t("settings.usage.costBasis")}</span>
      </div>
    </div>
    <table class="usage-history">
      <caption id="usageRangeTotals">${t("settings.usage.rangeSummary", range)}</caption>
      <thead><tr>${COLUMNS.map((column) => html`<th scope="col">${t(`settings.usage.${column}`)}</th>`)}</tr></thead>
      <tbody id="usageHistoryBody">${[today, ...history].map((day) => dayRow(day, day === today))}</tbody>
    </table>
    <div id="usageDeviceId">
      <span>${t("settings.usage.deviceId")}</span><code dir="ltr" title=${deviceId}>${deviceId}</code>
      ${button({ label: t("common.copy"), onClick: () => copyDeviceId(deviceId) })}
    </div>`;
}

/** Read when it comes into sight, not with every opening of the sheet: it may ask the service. */
function create(context: PageContext): PageView {
  const stored = createStored<UsageOverview>(context, client.getUsageSummary);
  return { onShown: () => void stored.refresh(), draw: () => stored.draw(draw) };
}
