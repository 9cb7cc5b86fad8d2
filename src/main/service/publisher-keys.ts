import { readFileSync } from "node:fs";
import path from "node:path";
import { firstText } from "../../shared/values/index.ts";
import { hostFacts, PROJECT_ROOT } from "../config/index.ts";

const KEY_FILE = "publisher-public-key.pem";

/** Each is PEM text, or empty when none is set: then nothing verifies. */
export interface PublisherKeys {
  /** For update manifests and app packages. */
  loadPublicKey(): string;
  /** For the configuration, which may have a key of its own. */
  loadConfigPublicKey(): string;
}

/** The keys that the environment names, else the one among the resources. Read anew at each use. */
export const configuredPublisherKeys: PublisherKeys = {
  loadPublicKey: () => loadKey(["TOVIX_PUBLISHER_PUBLIC_KEY"]),
  loadConfigPublicKey: () => loadKey(["TOVIX_CONFIG_PUBLIC_KEY", "TOVIX_PUBLISHER_PUBLIC_KEY"]),
};

/** Each variable holds a key's text; its sibling with "_PATH" names a file. */
function loadKey(variables: readonly string[]): string {
  const text = firstText(...variables.map((name) => process.env[name]));
  if (text.includes("-----BEGIN PUBLIC KEY-----")) return text;
  const named = firstText(...variables.map((name) => process.env[`${name}_PATH`]));
  const shipped = [hostFacts()?.resourcesDir, PROJECT_ROOT].map(
    (root) => root && path.join(root, "resources", KEY_FILE),
  );
  for (const file of [named, ...shipped]) {
    try {
      if (file) return readFileSync(file, "utf8");
    } catch {
      // The next place may have it.
    }
  }
  return "";
}
