import coerce from "semver/functions/coerce.js";
import compare from "semver/functions/compare.js";
import valid from "semver/functions/valid.js";

const readVersion = (text: string) => valid(text.trim()) ?? coerce(text.trim() || "0")?.version;

/** Above 0 when the first is newer. A text without a number equals every version, so it is never an update. */
export function compareVersions(left: string, right: string): number {
  const [first, second] = [left, right].map(readVersion);
  return first && second ? compare(first, second) : 0;
}
