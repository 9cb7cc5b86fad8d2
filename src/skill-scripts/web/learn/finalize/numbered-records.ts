import { isUrl } from "../../../../shared/addresses/index.ts";
import type { FormContract, ScanDocument } from "../../model/index.ts";
import { recordNumbering } from "../common/record-kinds.ts";

/** The scan with a number in the address of each record, and what the forms of such a page send marked as the record's. */
export function withNumberedRecords(scan: ScanDocument): ScanDocument {
  const numbered = recordNumbering(scan.pages);
  const ofRecords = new Set(
    scan.pages.flatMap(({ url, formContracts = [] }) =>
      formContracts
        .filter(
          ({ action, method }) => numbered(action) !== action || (method === "post" && numbered(url) !== url),
        )
        .map(({ apiContract }) => apiContract.id),
    ),
  );
  return JSON.parse(JSON.stringify(scan), (_name, value) => {
    if (typeof value === "string") return isUrl(value) ? numbered(value) : value;
    return ofRecords.has((value as FormContract["apiContract"] | null)?.id ?? "")
      ? { ...value, oneRecord: true }
      : value;
  });
}
