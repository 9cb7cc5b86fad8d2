import coerce from "semver/functions/coerce.js";
import compare from "semver/functions/compare.js";
import valid from "semver/functions/valid.js";
import { appVersion } from "../../config/index.ts";
import { plainText } from "./ids.ts";

/** Above 0 when the first is newer. "1.2" reads as 1.2.0, and what holds no number as 0.0.0. */
export function compareSemver(left: unknown, right: unknown): number {
  return compare(versionOf(left), versionOf(right));
}

export function isAppVersionCompatible(minAppVersion: unknown): boolean {
  return !minAppVersion || compareSemver(appVersion(), minAppVersion) >= 0;
}

function versionOf(value: unknown): string {
  const text = plainText(value);
  return valid(text) ?? coerce(text)?.version ?? "0.0.0";
}
