import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { OFFLINE_FOLDER } from "../../../shared/data-folder/index.ts";

/** Calls between browsers go past a proxy. This lets them take no other way than that. */
const ONLY_BY_PROXY = "--force-webrtc-ip-handling-policy=disable_non_proxied_udp";
/** Nothing listens there. */
const NO_PROXY = "http://127.0.0.1:9";

/**
 * For a browser that opens files and reaches nobody, this machine included. What it saves goes into a folder of its own:
 * an address that stands there may be the assistant's.
 */
export function offlineArguments(serverArguments: readonly string[]): string[] {
  const place = serverArguments.indexOf("--output-dir") + 1;
  const folder = `${serverArguments[place]}${OFFLINE_FOLDER}`;
  const config = path.join(folder, "browser.json");
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    config,
    JSON.stringify({
      browser: { launchOptions: { args: [ONLY_BY_PROXY] }, contextOptions: { offline: true } },
    }),
  );
  return [
    ...serverArguments.with(place, folder),
    ...["--allow-unrestricted-file-access", "--config", config],
    ...["--proxy-server", NO_PROXY, "--proxy-bypass", "<-loopback>"],
  ];
}
