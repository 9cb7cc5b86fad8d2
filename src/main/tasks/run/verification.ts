import type { EvidenceSummary, EvidenceVerdict } from "../../../shared/records/index.ts";
import type { FailedTests } from "../../evidence/index.ts";
import { Vocabulary } from "../../words/index.ts";
import { safeText } from "./task-run.ts";
import { isForUser } from "./tool-evidence.ts";
import type { CheckFailure, RunVerification, ToolEvidence } from "./types.ts";
import WORDS from "./verification-words.json" with { type: "json" };

/** What the end of a turn knows of its answer and its files. */
export interface DeliveryFacts {
  /** Only of a completed turn whose contract asks for evidence. */
  readonly evidenceGateAssessment?: (Pick<EvidenceVerdict, "ok"> & Partial<EvidenceVerdict>) | null;
  readonly evidenceSummary?: EvidenceSummary | null;
  readonly fileChangeCount?: number;
  readonly artifactCount?: number;
}

export interface VerificationInput extends DeliveryFacts {
  readonly taskType: string;
  readonly evidence: readonly ToolEvidence[];
  readonly deliverables: readonly string[];
  /** As the conversation's earlier turns left them. */
  readonly failedTestsBefore?: FailedTests | undefined;
}

interface Findings {
  readonly wroteProgram: boolean;
  /** It is still there, and was neither run nor looked at since. */
  readonly isProgramUntried: boolean;
  readonly checksPassed: boolean;
  readonly checksFailed: boolean;
  readonly failure: CheckFailure;
  readonly hasFiles: boolean;
  readonly hasEvidence: boolean;
}

const wholeWords = (words: readonly string[]) => new Vocabulary(words.map((word) => `=${word}`));

/** Their answers are proved by what was read. */
const SOURCE_TASK_TYPES = ["external_fact", "content_extraction"];
const { tests, ...OTHERS } = WORDS;
const TESTS = wholeWords(tests);
const CHECKS = [TESTS, ...Object.values(OTHERS).map(wholeWords)];

/** How well what the turn did proves its task. Where there is something to prove, a failed evidence gate outweighs all else. */
export function assessTaskVerification(input: VerificationInput): RunVerification {
  if (asksAboutFailure(input)) return OBSERVED;
  const assessed = assessProof(input);
  return assessed.status === "verified" && hasUndoneStep(input.evidence) ? OBSERVED : assessed;
}

/** Red tests are what the user wanted to know of where nothing was changed, unless the answer hides them. */
function asksAboutFailure(input: VerificationInput): boolean {
  const { checksFailed, hasFiles } = findingsOf(input);
  return checksFailed && !hasFiles && input.evidenceGateAssessment?.ok !== false;
}

/** Something that the turn tried to do failed or was refused, and no later call got it done. */
function hasUndoneStep(evidence: readonly ToolEvidence[]): boolean {
  return evidence.some(({ attempted, ...call }, index) => {
    const last = attempted?.at(-1);
    if (!last || succeeded(call)) return false;
    return !evidence.slice(index + 1).some((later) => later.attempted?.includes(last) && succeeded(later));
  });
}

function assessProof(input: VerificationInput): RunVerification {
  const { evidenceGateAssessment: gate, taskType, evidence } = input;
  const wasRefused = evidence.length > 0 && evidence.every(({ isRefused }) => isRefused);
  if (wasRefused && !gate?.unsupportedClaims?.length) return NOT_REQUIRED;
  const findings = findingsOf(input);
  if (hasNothingToProve(input, findings)) return findings.hasEvidence ? OBSERVED : NOT_REQUIRED;
  if (gate && !gate.ok)
    return { status: "unverified", reason: safeText(gate.reason) || "evidence_gate_failed" };
  if (taskType === "content_extraction") return extractionVerdict(input);
  return verdict(input, findings);
}

const OBSERVED: RunVerification = { status: "observed", reason: "evidence_present" };
const NOT_REQUIRED: RunVerification = { status: "not_required", reason: "" };

/** Keywords also make tasks of questions. An answer that only asks back or explains is neither proved nor in doubt. */
function hasNothingToProve(
  { evidenceGateAssessment: gate, taskType }: VerificationInput,
  findings: Findings,
): boolean {
  if (!gate || findings.checksPassed || findings.checksFailed) return false;
  if (gate.owesNothing) return true;
  if (findings.hasFiles) return false;
  return gate.clarification === true || (gate.claimsWork === false && !SOURCE_TASK_TYPES.includes(taskType));
}

function extractionVerdict({
  evidenceSummary: summary,
  evidenceGateAssessment: gate,
}: VerificationInput): RunVerification {
  if (!summary?.hasSourceContentEvidence)
    return summary?.hasFileReadEvidence
      ? OBSERVED
      : { status: "unverified", reason: "missing_source_content_evidence" };
  const coverage = summary.sourceContentCoverage.status;
  // That all was read says nothing of what the answer makes of it.
  if (coverage === "complete")
    return { status: gate?.isPartlyChecked ? "observed" : "verified", reason: "source_content_extracted" };
  const reason = coverage === "partial" ? "partial_source_content" : "source_content_available";
  return { status: "observed", reason };
}

const succeeded = ({ status }: ToolEvidence): boolean => !/fail|error/i.test(status);

const hasPassed = (check: Vocabulary, run: ToolEvidence): boolean =>
  succeeded(run) || (run.failedEnd !== undefined && !check.occursIn(run.failedEnd));

/** Those that failed in the last run of tests; undefined where nothing tells. */
export function failedTestsAfter(evidence: readonly ToolEvidence[]): FailedTests | undefined {
  const last = evidence.findLast((run) => !run.ranNoProgram && isRunOf(TESTS, run));
  return last && (hasPassed(TESTS, last) ? { count: 0, lines: [] } : last.failedTests);
}

function failureOf(
  failed: readonly ToolEvidence[],
  { evidence, failedTestsBefore }: VerificationInput,
): CheckFailure {
  const areTests = failed.every((run) => isRunOf(TESTS, run));
  const tests = areTests ? failedTestsAfter(evidence) : undefined;
  const firstChange = evidence.findIndex(({ changedCode }) => changedCode);
  const before = failedTestsAfter(evidence.slice(0, Math.max(0, firstChange))) ?? failedTestsBefore;
  const isOld =
    before !== undefined &&
    tests !== undefined &&
    tests.count > 0 &&
    tests.count <= before.count &&
    tests.lines.every((line) => before.lines.includes(line));
  return { tests: tests?.count || null, isOld };
}

const isRunOf = (check: Vocabulary, { ranTests, commandWords, label }: ToolEvidence): boolean =>
  (check === TESTS && ranTests === true) || check.occursIn(commandWords ?? label);

function findingsOf(input: VerificationInput): Findings {
  const { evidence, evidenceSummary: summary, fileChangeCount, artifactCount } = input;
  const programRuns = evidence.filter(({ ranNoProgram }) => !ranNoProgram);
  // The last run of each kind of check decides: a good build doesn't make up for tests that still fail.
  const lastChecks = CHECKS.flatMap((check) => {
    const run = programRuns.findLast((run) => isRunOf(check, run));
    return run ? [{ run, isGood: hasPassed(check, run) }] : [];
  });
  const failed = lastChecks.flatMap(({ run, isGood }) => (isGood ? [] : run));
  // The ledger also reads the output: `npm test | tail` exits with 0 when tests fail.
  const checksFailed =
    failed.length > 0 || Boolean(summary?.hasVerificationEvidence === false && summary.counts.verifications);
  const claimsTests = input.evidenceGateAssessment?.claimsTests;
  const proofs = lastChecks.filter(({ run }) => !claimsTests || isRunOf(TESTS, run));
  const lastChange = evidence.findLastIndex((entry) => entry.changedCode && succeeded(entry));
  const hasFiles = Boolean(fileChangeCount || artifactCount);
  return {
    wroteProgram: evidence.some((entry) => entry.programs?.some(isForUser) && succeeded(entry)),
    isProgramUntried: hasFiles && leavesProgramUntried(evidence),
    checksPassed: !checksFailed && proofs.some(({ run }) => evidence.indexOf(run) > lastChange),
    checksFailed,
    failure: failureOf(failed, input),
    hasFiles,
    hasEvidence: evidence.some(succeeded),
  };
}

/** A program that has run well in its last form needs no test: most only help to make a document. */
const leavesProgramUntried = (evidence: readonly ToolEvidence[]): boolean =>
  evidence.some((change, index) => {
    const later = evidence.slice(index + 1).filter(succeeded);
    const isUntried = (program: string) => !later.some(({ ran }) => ran?.includes(program));
    return succeeded(change) && change.programs?.filter(isForUser).some(isUntried);
  });

function verdict(input: VerificationInput, findings: Findings): RunVerification {
  const { evidenceGateAssessment: gate } = input;
  if (findings.checksPassed && (findings.wroteProgram || gate?.claimsTests))
    return { status: "verified", reason: "test_or_build_evidence" };
  const untested = { status: "unverified", reason: "missing_test_or_build_evidence" } as const;
  if (findings.checksFailed) return { ...untested, failure: findings.failure };
  if (findings.isProgramUntried) return untested;
  if (input.taskType === "media_generation" && gate?.claimsWork && !findings.hasFiles)
    return { status: "unverified", reason: "missing_delivery_evidence" };
  if (gate) return gate.isPartlyChecked ? OBSERVED : { status: "verified", reason: "evidence_gate_passed" };
  if (findings.hasEvidence || findings.hasFiles) return OBSERVED;
  return input.deliverables.length > 0
    ? { status: "unverified", reason: "missing_delivery_evidence" }
    : NOT_REQUIRED;
}
