import { domainFlags, optionalFlag, siblingProgram } from "../common/scope.ts";
import type { LearningOptions } from "./learning-options.ts";

/** The program, then its arguments. */
export type CommandLine = readonly string[];

const switchFlag = (flag: string, isOn: boolean) => (isOn ? [flag] : []);

/** The command line of each phase. A file that is given as the empty text is left out. */
export function phaseCommands(options: LearningOptions) {
  const { paths, baseUrl, systemId } = options;
  const command = (program: string, ...args: string[][]): CommandLine => [
    process.execPath,
    siblingProgram(options, program),
    ...args.flat(),
  ];
  const scope = ["--base-url", baseUrl, ...domainFlags(options)];
  const session = optionalFlag("--storage-state", options.sessionFile);
  const intoContracts = ["--out", paths.contracts];
  return {
    discover: () => command("discover_contracts", scope, session, intoContracts),
    scan: (har: string, out: string, sourceMap = "") =>
      command(
        "scan_web_system",
        ["--base-url", baseUrl, ...domainFlags(options, "--allowed-domain"), "--interactive-readonly"],
        ["--max-pages", String(options.maxPages), "--timeout-ms", String(options.timeoutMs)],
        ["--learning-mode", options.learningMode, "--har-path", har, "--out", out],
        ["--advice", paths.advice],
        session,
        switchFlag("--headful", options.headful),
        optionalFlag("--test-environment", options.testEnvironment),
        switchFlag("--allow-mutating-learning", options.allowMutatingLearning),
        optionalFlag("--frontend-source", sourceMap),
        switchFlag("--dry-run", options.dryRun),
      ),
    analyzeSource: () =>
      command("frontend_source_intelligence", ["--har", paths.bootstrapHar], scope, session, [
        "--out",
        paths.frontendSource,
      ]),
    convert: (har: string, scan: string) =>
      command(
        "har_to_contracts",
        ["--har", har, "--scan", scan],
        scope,
        ["--merge", paths.contracts],
        intoContracts,
      ),
    probe: (har: string) =>
      command(
        "probe_api_coverage",
        scope,
        ["--frontend-source", paths.frontendSource, "--contracts", paths.contracts],
        session,
        ["--har", har],
        intoContracts,
      ),
    learnRecipe: (har: string, scan: string) =>
      command("learn_auth_recipe", session, ["--har", har, "--scan", scan], scope, [
        "--out",
        paths.authRecipe,
      ]),
    finalize: (scan: string, contracts: string, sourceMap: string) =>
      command(
        "finalize_web_system_learning",
        ["--scan", scan],
        optionalFlag("--contracts", contracts),
        optionalFlag("--frontend-source", sourceMap),
        ["--system-id", systemId, "--name", options.name || systemId],
        optionalFlag("--out", options.out),
      ),
  };
}
