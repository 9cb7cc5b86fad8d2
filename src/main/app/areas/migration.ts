import { getLogger } from "../../base/index.ts";
import { runDataMigrations } from "../../migration/index.ts";
import { getLocale } from "../../preferences/index.ts";
import { resetSessionEngineCache } from "../../sessions/index.ts";
import type { Application } from "../application.ts";
import { maybeHealLegacyInstallsMac } from "../legacy-installs-mac.ts";

const LEGACY_INSTALL_CHECK_MS = 20_000;
const log = getLogger("legacy-installs");

/** Brings stored data into today's form, so it comes before every area that reads some. */
export function wireMigration({ shell, lifeCycle }: Application): void {
  runDataMigrations({ resetSessionEngineCache });
  if (process.platform !== "darwin") return;
  const check = async () => {
    const { dialogs, system } = shell;
    const result = await maybeHealLegacyInstallsMac({ dialogs, system, getLocale });
    if ("found" in result && result.found) log.info(JSON.stringify(result));
  };
  lifeCycle.when("windowOpen", "earlier installs", () => {
    setTimeout(() => check().catch((error) => log.warn(error)), LEGACY_INSTALL_CHECK_MS).unref();
  });
}
