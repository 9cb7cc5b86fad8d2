import { existsSync } from "node:fs";
import { fieldsOf, firstText, recordsOf } from "../../../../shared/values/index.ts";
import { readJsonFile } from "../../../base/index.ts";
import type { ScanDocument } from "../../model/index.ts";

const MAX_NAMED = 8;

/** A page that cannot reach its own API, on a host that was not allowed, shows its sign-in form too. */
function heldBackIn(warnings: unknown): string {
  const requests = recordsOf(warnings).flatMap(({ code, detail }) =>
    code === "REQUEST_BLOCKED" ? [detail] : [],
  );
  return requests.length > 0 ? ` (held back: ${requests.slice(0, MAX_NAMED).join(", ")})` : "";
}

/** The document that the scanner has just written, unless it tells of a failure. */
export async function inspectScanOrThrow(file: string, label: string): Promise<ScanDocument> {
  if (!existsSync(file)) throw new Error(`${label} did not write ${file}`);
  const scan = await readJsonFile(file);
  const { ok, code, errorCode, message, error, relearnRecommended, warnings } = fieldsOf(scan);
  if (ok !== true)
    throw new Error(
      `${label} failed: ${firstText(code, errorCode, "SCAN_NOT_OK")}: ${firstText(message, error, "scan failed")}${heldBackIn(warnings)}`,
    );
  if (code === "AUTH_NOT_RESTORED" || relearnRecommended === true)
    throw new Error(`${label} requires session recapture: AUTH_NOT_RESTORED`);
  return scan as ScanDocument;
}
