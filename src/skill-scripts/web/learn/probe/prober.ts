import {
  type ApiContract,
  isReadMethod,
  isUrlAllowed,
  joinUrl,
  showsRecord,
} from "../../../../shared/web-systems/index.ts";
import { contractIdOf, type SourceHint } from "../../model/index.ts";
import { operationKey } from "../common/addresses.ts";
import { mayOpen, type Scope } from "../common/scope.ts";
import { inferSchema } from "../traffic/infer-schema.ts";
import type { ContractsPass } from "../traffic/merge-contracts.ts";
import { fillTemplate, harvestIds, isTemplated } from "./record-ids.ts";

const MAX_IDS = 24;
const IDS_PER_TEMPLATE = 3;

export interface ProbeSettings extends Scope {
  readonly known: readonly ApiContract[];
  readonly maxProbes: number;
  /** One GET. The status is 0 when no answer came, and `json` is null unless the body is JSON. */
  get(url: string): Promise<{ readonly status: number; readonly json: unknown }>;
}

export type ApiHint = Pick<SourceHint, "path" | "method" | "methods">;

/** "done" has left a record. */
type Outcome = "done" | "nothing" | "budget";

/** Confirms what the scripts hint at, by one read each. Whatever might change the system is only written down. */
export class Prober {
  readonly stats = {
    probed: 0,
    verified: 0,
    templatedVerified: 0,
    gated: 0,
    stale: 0,
    skippedWrite: 0,
    skippedTemplated: 0,
    skippedKnown: 0,
    errors: 0,
  };
  readonly #settings: ProbeSettings;
  readonly #contracts: ApiContract[] = [];
  readonly #warnings = new Set<string>();
  readonly #ids = new Set<string>();

  constructor(settings: ProbeSettings) {
    this.#settings = settings;
  }

  async probeApiCoverage(hints: readonly ApiHint[]): Promise<ContractsPass> {
    const paths = this.#pathsToProbe(hints);
    for (const path of paths.filter((one) => !isTemplated(one))) {
      if ((await this.#probe(path, path)) !== "budget") continue;
      this.#noteBudget("before templated pass");
      break;
    }
    for (const template of paths.filter(isTemplated)) await this.#probeTemplate(template);
    const { stats } = this;
    return {
      contracts: this.#contracts,
      warnings: [...this.#warnings],
      coverage: { probeVerified: stats.verified + stats.templatedVerified, probeGated: stats.gated },
      source: (counts) => ({ kind: "probe", ...counts, stats }),
    };
  }

  /** The others are counted, or recorded as writes. */
  #pathsToProbe(hints: readonly ApiHint[]): string[] {
    const { baseUrl } = this.#settings;
    const known = new Set(
      this.#settings.known.map(({ method, endpoint }) => operationKey(method, endpoint, baseUrl)),
    );
    const paths: string[] = [];
    for (const { path, method: single, methods = [] } of hints.filter((hint) => hint.path.startsWith("/"))) {
      // A path that is called with POST and DELETE has no single method, and is no read for that.
      const named = (single ?? (methods.some(isReadMethod) ? "GET" : methods[0]) ?? "GET").toUpperCase();
      // Older servers run the same handler for any method, so what the pages POST to is not tried with a GET.
      const isPosted = known.has(operationKey("POST", path, baseUrl));
      const method = isPosted && isReadMethod(named) ? "POST" : named;
      if (known.has(operationKey(method, path, baseUrl))) this.stats.skippedKnown++;
      else if (isReadMethod(method) && this.#mayTry(path, hints)) paths.push(path);
      else {
        this.stats.skippedWrite++;
        const note = "write endpoint — hinted only, NOT probed (mutation-unsafe)";
        this.#add("frontend-hint", path, {
          method,
          risk: method === "DELETE" ? "high" : "write",
          verified: false,
          note,
        });
      }
    }
    return paths;
  }

  /** Scripts also name what a button orders, and older servers carry that out for a GET as well. */
  #mayTry(path: string, hints: readonly ApiHint[]): boolean {
    const { baseUrl } = this.#settings;
    const folder = path.replace(/(?:\/(?::\w+|\{\w+\}))*\/?$/, "/");
    // "/user" is a thing where there is a "/user/list". An order has nothing below it.
    const isThing = hints.some(
      (hint) => hint.path.startsWith(folder) && /^\w/.test(hint.path.slice(folder.length)),
    );
    return mayOpen(baseUrl, { url: joinUrl(baseUrl, path) }) && (isThing || showsRecord(path));
  }

  async #probeTemplate(template: string): Promise<void> {
    if (this.#ids.size === 0)
      this.#add("frontend-hint", template, {
        verified: false,
        note: "templated path — no id harvested to probe it",
      });
    for (const path of [...this.#ids]
      .slice(0, IDS_PER_TEMPLATE)
      .flatMap((id) => fillTemplate(template, id) ?? [])) {
      const outcome = await this.#probe(path, template);
      if (outcome === "budget") this.#noteBudget("in templated pass");
      if (outcome !== "nothing") return;
    }
    this.stats.skippedTemplated++;
  }

  async #probe(path: string, endpoint: string): Promise<Outcome> {
    const { baseUrl, allowedDomains, maxProbes, get } = this.#settings;
    const url = joinUrl(baseUrl, path);
    // A harvested id is a part of the path too, and may be a word such as "delete".
    if (!isUrlAllowed(url, allowedDomains) || !mayOpen(baseUrl, { url })) return "nothing";
    if (this.stats.probed >= maxProbes) return "budget";
    this.stats.probed++;
    const answer = await get(url).catch(() => null);
    if (answer?.status === 401 || answer?.status === 403) {
      this.stats.gated++;
      const note = "exists but no permission (403) — respected, not bypassed";
      this.#add("probe", endpoint, { verified: false, access: "forbidden", note });
      return "done";
    }
    if (!answer || answer.status < 200 || answer.status > 299 || answer.json === null) {
      this.stats[answer ? "stale" : "errors"]++;
      return "nothing";
    }
    this.#addVerified(endpoint, answer.json);
    return "done";
  }

  #addVerified(endpoint: string, body: unknown): void {
    for (const id of harvestIds(body)) if (this.#ids.size < MAX_IDS) this.#ids.add(id);
    this.stats[isTemplated(endpoint) ? "templatedVerified" : "verified"]++;
    this.#add("probe", endpoint, {
      contentType: "query",
      requestFields: [],
      responseSchema: inferSchema([body]),
      verified: true,
      confidence: "high",
      note: isTemplated(endpoint)
        ? "detail endpoint verified via harvested id (read-only)"
        : "verified via read-only probe",
    });
  }

  #add(source: "probe" | "frontend-hint", endpoint: string, members: Partial<ApiContract>): void {
    const { method = "GET" } = members;
    this.#contracts.push({
      id: contractIdOf(`probe-${method}-${endpoint}`),
      source,
      endpoint,
      method,
      risk: "read",
      ...members,
    });
  }

  #noteBudget(when: string): void {
    this.#warnings.add(`probe budget (${this.#settings.maxProbes}) reached ${when}; coverage may be partial`);
  }
}
