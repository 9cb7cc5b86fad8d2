/*
 * Fetches the service's skill registry, keeps the last usable answer in memory and in a cache
 * file, and merges it with the bundled one on request. A fetch also works out which skills the
 * service has withdrawn and stores their ids beside the registry. All access to the cached copy
 * goes through one loader, which reads the file once and checks that the copy belongs to the
 * address now configured.
 */
import { fieldsOf, listOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, readJsonFile, writeJsonFileAtomic } from "../../base/index.ts";
import type { Service } from "../../service/index.ts";
import { skillsCachePath } from "../manifest/index.ts";
import {
  isValidRegistryUrl,
  loadBundledRegistry,
  mergeRegistries,
  parseRegistryJson,
  type SkillRegistry,
} from "../registry/index.ts";

export type RegistryService = Pick<
  Service,
  "getServiceSettings" | "getRemoteEffectiveConfigSync" | "proxyAwareFetch"
>;

export type FetchedRegistry =
  { readonly ok: true; readonly registry: SkillRegistry } | { readonly ok: false; readonly error: string };

const REGISTRY_FETCH_TIMEOUT_MS = 30_000;
const log = getLogger("skills");

/** The registry that ships and the service's. The cache holds the service's alone, so being offline loses nothing. */
export class Registries {
  readonly #service: RegistryService;
  #bundled: SkillRegistry | null | undefined;
  /**
   * Undefined means the file has not been read yet, null that it held no usable registry; only
   * undefined leads to a read.
   */
  #cached: SkillRegistry | null | undefined;
  /**
   * Filled by `#loadCachedRegistry`, so it must not be read before that has run.
   */
  #dropped: readonly string[] = [];

  constructor(service: RegistryService) {
    this.#service = service;
  }

  getServiceRegistryUrl(): string {
    const tools = fieldsOf(this.#service.getRemoteEffectiveConfigSync()?.tools);
    const configured = textOf(tools.pluginRegistryUrl).trim();
    if (/^https?:\/\//i.test(configured)) return configured;
    const base = this.#service.getServiceSettings().apiBaseUrl;
    // A configured "/x/list" is appended to the base; "x/list" or nothing gives the default path.
    // Without a base the result is empty, which the fetch reports as NO_SERVICE_URL.
    return base && base + (configured.startsWith("/") ? configured : "/api/skills/registry");
  }

  /** The service's last answer, filled up with what ships. Asks no network. */
  inForce(): SkillRegistry | null {
    this.#bundled ??= loadBundledRegistry();
    return mergeRegistries(this.#loadCachedRegistry(), this.#bundled);
  }

  async resolveRegistry(): Promise<SkillRegistry | null> {
    await this.fetchServiceRegistry();
    return this.inForce();
  }

  /** Never rejects. */
  async fetchServiceRegistry(): Promise<FetchedRegistry> {
    const sourceUrl = this.getServiceRegistryUrl();
    if (!isValidRegistryUrl(sourceUrl))
      return { ok: false, error: sourceUrl ? "INVALID_URL" : "NO_SERVICE_URL" };
    try {
      const signal = AbortSignal.timeout(REGISTRY_FETCH_TIMEOUT_MS);
      const response = await this.#service.proxyAwareFetch(sourceUrl, { signal });
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const registry = parseRegistryJson(await response.json(), {
        sourceUrl,
        fetchedAt: new Date().toISOString(),
      });
      if (!registry) return { ok: false, error: "INVALID_REGISTRY" };
      // A service that lists nothing is out of order: it has not dropped everything.
      if (registry.skills.length === 0) return { ok: true, registry };
      const listed = new Set(registry.skills.map(({ id }) => id));
      const former = this.#loadCachedRegistry()?.skills.map(({ id }) => id) ?? [];
      // Withdrawn is what was listed or already dropped before and is not listed now. With a and b
      // cached, c dropped and an answer of a and c, only b remains. The former state must be read
      // before `#keep` replaces it.
      this.#keep(
        registry,
        [...this.droppedIds(), ...former].filter((id) => !listed.has(id)),
      );
      return { ok: true, registry };
    } catch (error) {
      // A bad status, a timeout and an unreadable body all end here, and the former registry stays
      // in force.
      log.warn("the service's skill registry was not fetched: %s", errorMessage(error));
      return { ok: false, error: "SERVICE_REQUEST_FAILED" };
    }
  }

  /** What the service listed once and has withdrawn, until `forgetDropped`. Kept with its answer, also over a restart. */
  droppedIds(): readonly string[] {
    // The call loads `#dropped` as well, and hides the ids when they belong to another address.
    return this.#loadCachedRegistry() ? this.#dropped : [];
  }

  forgetDropped(): void {
    const registry = this.#loadCachedRegistry();
    if (registry && this.#dropped.length > 0) this.#keep(registry, []);
  }

  #keep(registry: SkillRegistry, dropped: readonly string[]): void {
    this.#cached = registry;
    this.#dropped = [...new Set(dropped)];
    // The ids share the registry's file, so the two cannot get out of step on disk.
    writeJsonFileAtomic(skillsCachePath("registry.json"), { ...registry, droppedIds: this.#dropped });
  }

  /** Null also for one that came from another address. */
  #loadCachedRegistry(): SkillRegistry | null {
    if (this.#cached === undefined) {
      const read = readJsonFile(skillsCachePath("registry.json"));
      const stored = fieldsOf(read.state === "ok" && read.value);
      const origin = { sourceUrl: textOf(stored.sourceUrl), fetchedAt: textOf(stored.fetchedAt) || null };
      this.#cached = parseRegistryJson(stored, origin);
      this.#dropped = listOf(stored.droppedIds).map(textOf).filter(Boolean);
    }
    // Compared on each call, since the settings may change while the copy stays in memory. It
    // counts again if the former address returns before another answer replaces it.
    return this.#cached?.sourceUrl === this.getServiceRegistryUrl() ? this.#cached : null;
  }
}
