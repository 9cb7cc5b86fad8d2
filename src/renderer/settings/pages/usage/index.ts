/*
 * Shows how many tokens were used today and on earlier days, with a cost estimate for users in
 * China. The page asks for an overview when it is shown, and the stored wrapper passes the result
 * to draw. From that one object come the source note, the cards for today, the table and the
 * device id. Whether there is an estimate is asked anew at each place, and the heading and the
 * rows must agree on it, or the columns would not line up.
 */
import { html, nothing } from "lit-html";
import chart from "lucide-static/icons/chart-column.svg?raw";
import type { UsageDay, UsageOverview } from "../../../../shared/channels/index.ts";
import { client, getLocale, showToast, t } from "../../../base/index.ts";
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

const COLUMNS = ["colDate", "colTokens", "colInOut"];

/**
 * Zero is written out if the formatter gives an empty text, so that no cell stays blank.
 */
const tokens = (count: number) => formatTokenCount(count) || "0";

/**
 * The estimate is in yuan, at prices that are usual in China. Elsewhere it would say nothing about the user's bill, and
 * tokens are what every provider bills by.
 */
const hasEstimate = (): boolean =>
  [getLocale(), ...navigator.languages].some((tag) => new Intl.Locale(tag).maximize().region === "CN");

/**
 * A small cost is not rounded down to nothing: 0.004 is shown as less than 0.01, while a true 0 is
 * shown as zero. The format function can be taken off its object because Intl binds it.
 */
function formatCostRmb(cost: number): string {
  const { format } = new Intl.NumberFormat(getLocale(), { style: "currency", currency: "CNY" });
  return cost > 0 && cost < 0.01 ? `< ${format(0.01)}` : format(cost);
}

async function copyDeviceId(deviceId: string): Promise<void> {
  if (await copyText(deviceId)) showToast(t("settings.usage.deviceIdCopied"), "success");
  else showToast(t("common.copyFailed"), "warning");
}

/** Without a service these figures are all there is, and nothing has gone wrong. */
function sourceNote({ source, serverError }: UsageOverview): unknown {
  // Figures from the service need no explanation. For local figures the error decides whether a
  // service is simply not set up or could not be used this time.
  if (source === "server") return nothing;
  return note(
    t(serverError === "NO_SERVICE_URL" ? "settings.usage.localOnly" : "settings.usage.localFallback"),
  );
}

/**
 * Today's row has a word in place of its date. The bdi elements keep dates and numbers in order
 * within a text that runs from right to left.
 */
const dayRow = (day: UsageDay, isToday: boolean) => html`<tr class=${isToday ? "is-today" : ""}>
  <th scope="row">${isToday ? t("settings.usage.today") : html`<bdi>${day.date}</bdi>`}</th>
  <td>${tokens(day.totalTokens)}</td>
  <td><bdi>${tokens(day.inputTokens)}</bdi> / <bdi>${tokens(day.outputTokens)}</bdi></td>
  ${hasEstimate() ? html`<td><bdi dir="ltr">${formatCostRmb(day.costRmb)}</bdi></td>` : nothing}
</tr>`;

function draw(overview: UsageOverview): unknown {
  const { deviceId, summary } = overview;
  const { today, history, rangeTotals } = summary;
  // Counts only days with use, today among them. With 0 tokens today and 5, 0 and 12 before, the
  // summary speaks of 2 days.
  const days = [today, ...history].filter(({ totalTokens }) => totalTokens > 0).length;
  const inOut = { input: tokens(today.inputTokens), output: tokens(today.outputTokens) };
  // The total is rounded, and would read as nothing above days that cost a little.
  const cost = rangeTotals.costRmb || history.reduce((sum, day) => sum + day.costRmb, today.costRmb);
  const range = [
    t("settings.usage.rangeSummary", { days, tokens: tokens(rangeTotals.totalTokens) }),
    ...(hasEstimate() ? [t("settings.usage.rangeCost", { cost: formatCostRmb(cost) })] : []),
  ];
  // The cost heading comes last because dayRow puts its cost cell last.
  const columns = [...COLUMNS, ...(hasEstimate() ? ["colCost"] : [])];
  return html`<div id="usageDataSource">${sourceNote(overview)}</div>
    <div id="usageTodayStats">
      <div class="settings-card">
        <span>${t("settings.usage.tokensToday")}</span><strong>${tokens(today.totalTokens)}</strong>
        <span>${t("settings.usage.inOut", inOut)}</span>
      </div>
      ${
        hasEstimate()
          ? html`<div class="settings-card">
              <span>${t("settings.usage.costToday")}</span>
              <strong><bdi dir="ltr">${formatCostRmb(today.costRmb)}</bdi></strong>
              <span>${t("settings.usage.costBasis")}</span>
            </div>`
          : nothing
      }
    </div>
    <table class="usage-history">
      <caption id="usageRangeTotals">${range.join(" · ")}</caption>
      <thead><tr>${columns.map((column) => html`<th scope="col">${t(`settings.usage.${column}`)}</th>`)}</tr></thead>
      <tbody id="usageHistoryBody">${[today, ...history].map((day) => dayRow(day, day === today))}</tbody>
    </table>
    <div id="usageDeviceId">
      <span>${t("settings.usage.deviceId")}</span><code dir="ltr" title=${deviceId}>${deviceId}</code>
      ${button({ label: t("common.copy"), onClick: () => copyDeviceId(deviceId) })}
    </div>`;
}

/** Read when it comes into sight, not with every opening of the sheet: it may ask the service. */
function create(context: PageContext): PageView {
  // The stored wrapper gets the function itself and not its result, so building the page asks for
  // nothing yet.
  const stored = createStored<UsageOverview>(context, client.getUsageSummary);
  return { onShown: () => void stored.refresh(), draw: () => stored.draw(draw) };
}
