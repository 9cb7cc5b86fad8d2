import { existsSync } from "node:fs";
import { fieldsOf, recordsOf } from "../../../../shared/values/index.ts";
import { errorText, readJsonFile, type Terminal, writeJsonFile } from "../../../base/index.ts";
import type { RunChild } from "./child-runner.ts";
import { runCoverageClosure } from "./coverage-closure.ts";
import { inspectScanOrThrow } from "./inspect-scan.ts";
import type { LearningOptions } from "./learning-options.ts";
import { type CommandLine, phaseCommands } from "./phase-commands.ts";
import { type PlanPhase, planPhases } from "./plan.ts";
import { handOverSignIn, prepareWorkFolder, readWhatWasLearned, withRecordings } from "./work-folder.ts";

const NO_SESSION =
  "No storageState provided; authenticated systems should run capture_session before this orchestrator.";
const NO_SOURCE_MAP = "frontend-source-map.json was not available; using bootstrap scan as the final scan.";

const skipped = (reason: string) => ({ ok: true, skipped: true, reason });
const ifThere = (file: string) => (existsSync(file) ? file : "");

/** One pass over the plan, one child at a time. */
export class LearningRun {
  readonly #options: LearningOptions;
  readonly #runChild: RunChild;
  readonly #warnings: string[] = [];
  #finalScanPath: string;

  constructor(options: LearningOptions, runChild: RunChild) {
    this.#options = options;
    this.#runChild = runChild;
    this.#finalScanPath = options.paths.expandedScan;
  }

  /** Answers the summary. After a failure there is none, and the phases' documents stay in the work folder. */
  async run(terminal: Terminal): Promise<object> {
    const { baseUrl, allowedDomains, paths, sessionFile } = this.#options;
    await prepareWorkFolder(this.#options);
    const phases: object[] = [];
    await withRecordings(paths, async () => {
      for (const phase of planPhases(this.#options))
        phases.push({ id: phase.id, ...(await this.#runPhase(phase)) });
    });
    if (sessionFile) await this.#handOverSignIn(terminal);
    const summary = {
      ok: true,
      kind: "web-system-learning-summary",
      schemaVersion: 1,
      baseUrl,
      allowedDomains,
      workDir: paths.workDir,
      paths,
      finalScanPath: this.#finalScanPath,
      warnings: this.#warnings,
      phases,
      ...(await readWhatWasLearned(paths)),
    };
    await writeJsonFile(paths.summary, summary);
    return summary;
  }

  async #runPhase(phase: PlanPhase): Promise<object> {
    const { id, skipWhen } = phase;
    const { paths, sessionFile } = this.#options;
    if (id === "authPrecondition") {
      if (sessionFile) return { ok: true, skipped: true };
      this.#warnings.push(NO_SESSION);
      return { ok: false, skipped: true, warning: NO_SESSION };
    }
    if (skipWhen) return skipped(skipWhen);
    if (id === "harContractsExpanded" && !existsSync(paths.expandedHar))
      return skipped("missing-expanded-har");
    if (id === "expandedScan" && !existsSync(paths.frontendSource)) {
      this.#warnings.push(NO_SOURCE_MAP);
      return skipped("missing-frontend-source-map");
    }
    return id === "coverageClosure" ? this.#closeCoverage() : this.#runProgram(phase);
  }

  async #closeCoverage(): Promise<object> {
    if (this.#options.closurePasses <= 1) return skipped("disabled");
    if (!existsSync(this.#finalScanPath)) return skipped("missing-final-scan");
    const closure = await runCoverageClosure(this.#finalScanPath, this.#options, this.#runChild);
    this.#finalScanPath = this.#options.paths.closureScan;
    return { ok: true, finalScanPath: this.#finalScanPath, closure };
  }

  async #runProgram(phase: PlanPhase): Promise<object> {
    const { id, required } = phase;
    const outcome = await this.#runChild(id, this.#commandNow(phase));
    if (!outcome.ok && required) throw new Error(`${id} failed`);
    if (!outcome.ok) this.#warnings.push(`${id} failed; continuing with available evidence.`);
    else if (id === "bootstrapScan" || id === "expandedScan") {
      this.#finalScanPath = this.#options.paths[id];
      const { coverage, pages, nothingLearned } = await inspectScanOrThrow(this.#finalScanPath, id);
      // Else a system that is down would replace its skill with one that can do nothing.
      if (coverage.pageCount === 0)
        throw new Error(
          `${id} failed: NO_PAGE_READ: ${pages.map((page) => page.error && (page.detail ?? page.error))[0]}`,
        );
      if (nothingLearned) throw new Error(`${id} failed: ${nothingLearned}`);
    }
    return outcome;
  }

  /** The late phases take the files that the earlier ones have really left. */
  #commandNow({ id, command }: PlanPhase): CommandLine {
    const { paths } = this.#options;
    const commands = phaseCommands(this.#options);
    const har = ifThere(paths.expandedHar) || paths.bootstrapHar;
    if (id === "probeCoverage") return commands.probe(har);
    if (id === "authRecipe") return commands.learnRecipe(har, this.#finalScanPath);
    if (id !== "finalize") return command;
    return commands.finalize(this.#finalScanPath, ifThere(paths.contracts), ifThere(paths.frontendSource));
  }

  async #handOverSignIn(terminal: Terminal): Promise<void> {
    await handOverSignIn(this.#options, terminal).catch((error) => {
      throw new Error(`The skill was written, but its login could not be stored: ${errorText(error)}`);
    });
    const recipe = fieldsOf(await readJsonFile(this.#options.paths.authRecipe).catch(() => null));
    for (const { name } of recordsOf(recipe.unresolvedHeaders))
      this.#warnings.push(
        `The pages send the header ${name}, whose source was not found; requests that need it will fail.`,
      );
    for (const { name } of recordsOf(recipe.unresolvedParameters))
      this.#warnings.push(
        `The pages send the parameter ${name}, whose source was not found; requests that need it will fail.`,
      );
  }
}
