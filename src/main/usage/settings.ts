import type { UsageOverview } from "../../shared/channels/index.ts";
import { recordsOf } from "../../shared/values/index.ts";
import { getDeviceId } from "../identity/index.ts";
import type { Service } from "../service/index.ts";
import { countOf } from "./days.ts";
import { readLocalDays } from "./local-store.ts";
import type { UsageReporter } from "./reporter.ts";
import { buildUsageSummary, DEFAULT_HISTORY_DAYS } from "./summary.ts";

/** The service's figures when it has any, else those of this computer. */
export async function getUsageSettingsPublic(
  reporter: UsageReporter,
  service: Pick<Service, "fetchUsageSummary">,
): Promise<UsageOverview> {
  const deviceId = getDeviceId();
  const answer = await service.fetchUsageSummary({ historyDays: DEFAULT_HISTORY_DAYS });
  // What is pending is read only now: what was flushed during the wait would else count twice.
  if (answer.ok && answer.json.days) {
    const historyDays = countOf(answer.json.historyDays) || DEFAULT_HISTORY_DAYS;
    return {
      deviceId,
      source: "server",
      summary: buildUsageSummary(
        recordsOf(answer.json.days),
        historyDays,
        reporter.getPendingTodayTotals("server"),
      ),
    };
  }
  const summary = buildUsageSummary(
    readLocalDays(),
    DEFAULT_HISTORY_DAYS,
    reporter.getPendingTodayTotals("local"),
  );
  return { deviceId, source: "local", serverError: answer.ok ? null : answer.error, summary };
}
