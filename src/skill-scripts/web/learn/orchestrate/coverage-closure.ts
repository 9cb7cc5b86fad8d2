import path from "node:path";
import { writeJsonFile } from "../../../base/index.ts";
import type { CoverageClosureRecord, ScanDocument } from "../../model/index.ts";
import { failureText, type RunChild } from "./child-runner.ts";
import { inspectScanOrThrow } from "./inspect-scan.ts";
import type { LearningOptions } from "./learning-options.ts";
import { mergeScans, scanSignature } from "./merge-scans.ts";
import { phaseCommands } from "./phase-commands.ts";

const countsOf = ({ pages, actionCandidates, apiContracts }: ScanDocument) => ({
  pageCount: pages.length,
  actionCandidateCount: actionCandidates.length,
  apiContractCount: apiContracts.length,
});

/** Scans again until passes stop adding evidence, and writes the merged scan. A pass that fails ends only the closure. */
export async function runCoverageClosure(
  startingScan: string,
  options: LearningOptions,
  runChild: RunChild,
): Promise<CoverageClosureRecord> {
  const { paths, closurePasses, closureStablePasses } = options;
  let merged = await inspectScanOrThrow(startingScan, "coverageClosure.initial");
  const passes: object[] = [{ pass: 1, path: startingScan, newEvidence: true, ...countsOf(merged) }];
  let stable = 0;
  for (let pass = 2; pass <= closurePasses && stable < closureStablePasses; pass++) {
    const label = `coverageClosure.${pass}`;
    const stem = path.join(paths.closureDir, `scan-pass-${pass}`);
    const outcome = await runChild(
      label,
      phaseCommands(options).scan(`${stem}.har`, `${stem}.json`, paths.frontendSource),
    );
    if (!outcome.ok) {
      passes.push({ pass, ok: false, newEvidence: false, error: failureText(outcome) });
      break;
    }
    const before = scanSignature(merged);
    merged = mergeScans(merged, await inspectScanOrThrow(`${stem}.json`, label));
    const newEvidence = scanSignature(merged) !== before;
    stable = newEvidence ? 0 : stable + 1;
    passes.push({
      pass,
      ok: true,
      path: `${stem}.json`,
      newEvidence,
      stablePassesObserved: stable,
      ...countsOf(merged),
    });
  }
  const hasConverged = stable >= closureStablePasses;
  const coverageClosure: CoverageClosureRecord = {
    enabled: true,
    status: hasConverged ? "converged" : "not-converged",
    passesRun: passes.length,
    maxPasses: closurePasses,
    stablePassesRequired: closureStablePasses,
    stablePassesObserved: stable,
    reason: hasConverged ? "stable-no-new-evidence" : "max-passes-reached",
    passes,
  };
  await writeJsonFile(paths.closureScan, { ...merged, coverageClosure });
  await writeJsonFile(paths.closureManifest, coverageClosure);
  return coverageClosure;
}
