/*
 * Fills the meta of a finished turn's record with the judgements of other services, writing into
 * the record that it is given. Each judgement runs through an assessor bound to that meta, which
 * catches and logs a failure so that the remaining ones still run. The order matters, since later
 * steps receive the same record and can read what earlier ones have put there.
 */
import type { AssessmentsMeta, TurnRecord } from "../../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../../base/index.ts";
import { buildSubagentTelemetry } from "../../../tasks/index.ts";
import { speakerOf, type TurnServices, type TurnState } from "../../model/index.ts";

const log = getLogger("turn-archive");

/** What other areas make of the finished turn. Each sees what stands there already; one that fails adds null. */
export function addAssessments(services: TurnServices, state: TurnState, record: TurnRecord): void {
  const { skills, context, sessionManager } = services;
  const assess = assessorOf(record.meta);
  assess("skillUsageAudit", () =>
    skills.buildSkillUsageAudit({
      userText: record.user?.text ?? "",
      session: sessionManager.findById(record.sessionId),
      tools: [...state.tools.values()],
    }),
  );
  const telemetry = assess("subagentTelemetry", () => buildSubagentTelemetry(record));
  addEvidenceViews(services, record);
  assess("contextOsScorecard", () => context.evaluateContextOsScorecard(record, state.enginePayload?.trace));
  assess("speaker", () => speakerOf(state));
  const said = { request: record.user?.text ?? "", answer: record.assistantText };
  assess("memoryUsage", () => context.summarizeMemoryUsage(state.enginePayload?.trace?.contextMemory, said));

  // A failed telemetry step gives null here. Number(undefined) is NaN, which the fallback turns
  // into 0, so no warning appears.
  const breaches = Number(telemetry?.nestedTaskBreaches) || 0;
  if (breaches > 0)
    log.warn(
      "[subagent] depth-1 nesting cap BREACHED: %d subagent(s) spawned nested Task children",
      breaches,
    );
}

/**
 * Works on a record that already has these views too: both are built anew and replace the old
 * ones.
 */
export function addEvidenceViews({ evidence }: TurnServices, record: TurnRecord): void {
  const assess = assessorOf(record.meta);
  assess("evidenceGraph", () => evidence.buildEvidenceGraph(record));
  assess("evidenceReplayBundle", () => evidence.buildEvidenceReplayBundle(record));
}

function assessorOf(meta: AssessmentsMeta) {
  return <Field extends keyof AssessmentsMeta>(field: Field, make: () => AssessmentsMeta[Field]) => {
    // Null is set before the attempt, so a failure leaves neither a gap nor an outdated value from
    // an earlier run.
    meta[field] = null;
    try {
      meta[field] = make();
    } catch (error) {
      log.warn("%s of a finished turn left out: %s", field, errorMessage(error));
    }
    return meta[field];
  };
}
