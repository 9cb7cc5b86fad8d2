import { assistantMembers, type UsageOverview } from "../../shared/channels/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { serve } from "./serve.ts";

export function registerUsageChannels(
  channels: ShellChannels,
  readOverview: () => Promise<UsageOverview>,
): void {
  serve(channels, assistantMembers.getUsageSummary, []).with(async () => ({
    ok: true as const,
    ...(await readOverview()),
  }));
}
