export { UsageReporter } from "./reporter.ts";
export { getUsageSettingsPublic } from "./settings.ts";
