import { existsSync } from "node:fs";
import { fieldsOf, recordsOf, textOf, uniqueStrings } from "../../../../shared/values/index.ts";
import { normalizeAllowList } from "../../../../shared/web-systems/index.ts";
import { type Command, deliverJson, readFlags, readJsonFile } from "../../../base/index.ts";
import { readSessionFile } from "../../login/index.ts";
import { fetchResource } from "../../model/index.ts";
import { signedIn } from "../../run/api/sign-in.ts";
import { fileOf, mayOpen } from "../common/scope.ts";
import { learnAuthRecipe } from "../recipe/auth-recipe.ts";
import { contractsDocumentOf, mergeContracts } from "../traffic/merge-contracts.ts";
import { type ApiHint, Prober } from "./prober.ts";

const USAGE =
  "Usage: probe_api_coverage --base-url <url> --frontend-source <file> [--allow-domain <host>] [--contracts <file>] [--storage-state <file>] [--har <file>] [--out <file>] [--max-probes <n>] [--delay-ms <n>]";

const VALUES = [
  ...["base-url", "frontend-source", "allow-domain", "contracts", "storage-state"],
  ...["har", "out", "max-probes", "delay-ms"],
];

const hintsOf = (map: unknown): ApiHint[] =>
  recordsOf(fieldsOf(map).apiHints).map(({ path, method, methods }) => ({
    path: textOf(path).trim(),
    method: textOf(method) || undefined,
    methods: uniqueStrings(methods),
  }));

/** `--har` shows which sign-in headers the pages send. Without them a system with a token would deny every probe. */
export const probeCoverage: Command = async (terminal) => {
  const flags = readFlags(terminal.args, { values: VALUES, ignoreUnknown: true });
  if (!flags.text("base-url") || !flags.text("frontend-source")) {
    terminal.report(USAGE);
    return terminal.markFailed(2);
  }
  const scope = {
    baseUrl: flags.text("base-url"),
    allowedDomains: normalizeAllowList(flags.all("allow-domain")),
  };
  const readIfThere = (name: string) => readJsonFile(fileOf(flags, name, terminal)).catch(() => null);
  const document = contractsDocumentOf(await readIfThere("contracts"), scope);
  const session = await readSessionFile(fileOf(flags, "storage-state", terminal));
  const harFile = fileOf(flags, "har", terminal);
  const recipe = await learnAuthRecipe(session, existsSync(harFile) ? harFile : "", scope);
  const delayMs = flags.has("delay-ms") ? flags.number("delay-ms") : 150;

  const prober = new Prober({
    ...scope,
    known: document.contracts,
    maxProbes: Math.max(flags.number("max-probes") || 80, 1),
    async get(url) {
      const request = { url, method: "GET", headers: { accept: "application/json" } };
      const signed = signedIn(request, { recipe, session });
      const answer = await fetchResource(signed.url, {
        allowedDomains: scope.allowedDomains,
        mayOpen: (target) => mayOpen(scope.baseUrl, { url: target }),
        storageState: session,
        headers: signed.headers,
        timeoutMs: 15_000,
      });
      if (delayMs > 0) await terminal.pause(delayMs);
      return answer;
    },
  });
  const pass = await prober.probeApiCoverage(hintsOf(await readIfThere("frontend-source")));
  await deliverJson(terminal, flags.text("out"), mergeContracts(document, pass));
  terminal.report(`[probe] ${JSON.stringify(prober.stats)}`);
};
