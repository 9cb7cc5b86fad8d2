import { existsSync } from "node:fs";
import { fieldsOf, firstText } from "../../../../shared/values/index.ts";
import { readJsonFile } from "../../../base/index.ts";
import type { ScanDocument } from "../../model/index.ts";

/** The document that the scanner has just written, unless it tells of a failure. */
export async function inspectScanOrThrow(file: string, label: string): Promise<ScanDocument> {
  if (!existsSync(file)) throw new Error(`${label} did not write ${file}`);
  const scan = await readJsonFile(file);
  const { ok, code, errorCode, message, error, relearnRecommended } = fieldsOf(scan);
  if (ok !== true)
    throw new Error(
      `${label} failed: ${firstText(code, errorCode, "SCAN_NOT_OK")}: ${firstText(message, error, "scan failed")}`,
    );
  if (code === "AUTH_NOT_RESTORED" || relearnRecommended === true)
    throw new Error(`${label} requires session recapture: AUTH_NOT_RESTORED`);
  return scan as ScanDocument;
}
