/*
 * Turns a scan, or a record passed as `preExtracted`, into one stored case file. `finalizeCase`
 * stands between the raw record and the disk: only the case that it returns is stored, and the
 * rest of its result goes into the output.
 */
import { isPlainRecord } from "../../../shared/values/index.ts";
import { CaseFailure, caseCommand, casesFolder } from "../case-command.ts";
import { storeCase } from "../knowledge/case-files.ts";
import { resolvePseudonymKey } from "../privacy/pseudonym-key.ts";
import { finalizeCase } from "./finalize-case.ts";
import { readScan } from "./read-scan.ts";

/** A case with faults is stored too, and `ok` says so. Without a usable answer of the model nothing is. */
export const extractCase = caseCommand("FATAL", async (input, terminal) => {
  // Comes before the scan is read, so that a run without a usable key ends before the model is
  // asked.
  const salt = await resolvePseudonymKey(input.salt, terminal.env);
  const { raw, pagesNotRead } = input.preExtracted
    ? { raw: input.preExtracted, pagesNotRead: 0 }
    : await readScan(input, terminal);
  if (!isPlainRecord(raw))
    throw new CaseFailure("EMPTY_EXTRACTION", "抽取结果不是病例对象，未写入任何文件。");

  // `report` is what remains without the record, so the output names the file but doesn't repeat
  // the case.
  const { ok, needsReview, case: record, ...report } = finalizeCase(raw, { salt });
  const file = await storeCase(casesFolder(terminal, input.outDir), record);
  return {
    ok,
    needsReview: needsReview || pagesNotRead > 0,
    file,
    ...report,
    ...(pagesNotRead && { pagesNotRead }),
  };
});
