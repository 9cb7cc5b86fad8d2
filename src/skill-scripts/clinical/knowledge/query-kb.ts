/*
 * Answers a query against the stored cases. The whole folder is loaded on each call, ranked by
 * `searchKb`, and the best cases are returned with their scores, reasons and a summary. The
 * statistics cover the entire library and not just the hits, so they do not depend on the query.
 */
import { isPlainRecord, textOf } from "../../../shared/values/index.ts";
import { caseCommand, casesFolder } from "../case-command.ts";
import { caseSummary, type EmrCase, readCase } from "../record/emr-case.ts";
import { loadCases } from "./case-files.ts";
import { searchKb } from "./retrieval.ts";

const TOP_DIAGNOSES = 10;

export const queryKb = caseCommand("KB_QUERY_FAILED", async ({ dir, query, queryCase, limit }, terminal) => {
  const library = await loadCases(casesFolder(terminal, dir));
  // A missing limit becomes NaN here, which the ranking takes as its default of 5.
  const { hits, hasRelevant } = searchKb(library, {
    query: textOf(query),
    queryCase: isPlainRecord(queryCase) ? readCase(queryCase) : undefined,
    limit: Number(limit),
  });
  return {
    ok: true,
    kbSize: library.length,
    hasRelevant,
    hits: hits.map(({ case: emr, score, reasons }) => ({
      caseId: emr.caseId || emr.patientKey,
      score,
      reasons,
      summary: caseSummary(emr),
    })),
    stats: kbStats(library),
  };
});

function kbStats(library: readonly EmrCase[]) {
  const counts = new Map<string, number>();
  // A coded diagnosis counts under its code, an uncoded one under its name; one listed twice in a
  // case counts twice.
  const diagnoses = library.flatMap(({ problems }) => problems.map(({ icd, name }) => icd || name));
  for (const dx of diagnoses.filter(Boolean)) counts.set(dx, (counts.get(dx) ?? 0) + 1);
  return {
    cases: library.length,
    labPoints: library.reduce((sum, { labs }) => sum + labs.length, 0),
    distinctDiagnoses: counts.size,
    topDiagnoses: [...counts]
      .map(([dx, count]) => ({ dx, count }))
      .sort((one, other) => other.count - one.count)
      .slice(0, TOP_DIAGNOSES),
  };
}
