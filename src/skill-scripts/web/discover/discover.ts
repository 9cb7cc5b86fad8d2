/*
 * Asks a system for a contract that it publishes itself, and delivers what it learns as one JSON
 * document. The flags and the allowlist give two lists of addresses, which a dry run prints
 * without sending a request. Otherwise the OpenAPI list is asked first and the GraphQL list after
 * it, and each search ends at the first answer that its normalizer accepts. Both searches add to
 * one shared list of probes, from which the warnings of an empty result are made. The findings of
 * both are merged into one set of contracts, schemas and counts.
 */
import path from "node:path";
import {
  isHostAllowed,
  isUrlAllowed,
  joinUrl,
  normalizeDomain,
  storageStateOf,
} from "../../../shared/web-systems/index.ts";
import { deliverJson, jsonProgram, readJsonFile } from "../../base/index.ts";
import {
  allowedDomainsOf,
  type ContractsDocument,
  type FetchOptions,
  type FetchResult,
  fetchResource,
} from "../model/index.ts";
import { INTROSPECTION_BODY, normalizeGraphQLIntrospection } from "./graphql.ts";
import { normalizeOpenApi } from "./openapi.ts";
import type { Published } from "./published.ts";

/** Relative to the base URL's folder, in the order in which they are tried. */
const OPENAPI_PATHS = [
  "openapi.json",
  "swagger.json",
  "v3/api-docs",
  "v2/api-docs",
  "swagger/v1/swagger.json",
  "api-docs",
  "api/openapi.json",
  "api/swagger.json",
  "api/v1/openapi.json",
  "docs/openapi.json",
];
const GRAPHQL_PATHS = ["graphql", "api/graphql", "query"];

const ACCEPT_JSON = { accept: "application/json" };
/**
 * Spread after the common options, so it turns a plain fetch into the introspection POST.
 */
const INTROSPECTION = {
  method: "POST",
  headers: { ...ACCEPT_JSON, "content-type": "application/json" },
  body: INTROSPECTION_BODY,
};
const NOTHING_FOUND = "NO_PUBLISHED_CONTRACT_FOUND: fall back to scan_web_system + HAR inference";

/** Why, when no request has reached the system. */
function withoutAnswer(probes: readonly FetchResult[]): string[] {
  // One probe with a status other than 0 is enough to drop the message, since the system did
  // answer. Without any probe `every` is true, but `at(-1)` is undefined, so the result is an
  // empty list here too.
  const error = probes.every(({ status }) => status === 0) && probes.at(-1)?.error;
  return error ? [`NO_ANSWER: ${error}`] : [];
}

/** Asks one address after the other, and none after the first whose answer `read` takes. */
async function firstPublished(
  urls: readonly string[],
  options: FetchOptions,
  read: (answer: unknown, url: string) => Published | null,
  probes: FetchResult[],
): Promise<Published[]> {
  // Awaited one by one, because a later address may be asked only once the earlier one has failed.
  for (const url of urls) {
    const result = await fetchResource(url, options);
    probes.push(result);
    // A failed result never gets to `read`. A null from `read` means some other kind of answer,
    // and the search goes on.
    const published = result.ok && read(result.json, url);
    if (published) return [published];
  }
  return [];
}

/**
 * Also called with an empty list, which gives a dry run the same shape with every count at 0.
 */
function findingsOf(found: readonly Published[]) {
  const contracts = found.flatMap((published) => published.contracts);
  // When two sources have a schema of the same name, the later one wins, and it counts once in
  // `dataSchemaCount`.
  const dataSchemas = Object.fromEntries(found.flatMap((published) => Object.entries(published.dataSchemas)));
  // Every risk other than "read" counts as a write: 5 contracts with 3 reads give 2 write
  // endpoints.
  const readEndpoints = contracts.filter(({ risk }) => risk === "read").length;
  return {
    sources: found.map(({ source }) => source),
    contracts,
    dataSchemas,
    coverage: {
      sourceCount: found.length,
      endpointCount: contracts.length,
      withRequestSchema: contracts.filter(({ requestSchema }) => requestSchema).length,
      withResponseSchema: contracts.filter(({ responseSchema }) => responseSchema).length,
      dataSchemaCount: Object.keys(dataSchemas).length,
      readEndpoints,
      writeEndpoints: contracts.length - readEndpoints,
    },
    warnings: found.flatMap(({ warnings }) => warnings),
  };
}

/** Asks a system whether it publishes its own contract, as OpenAPI, Swagger or by GraphQL introspection. */
export const discoverContracts = jsonProgram(
  {
    usage:
      "Usage: discover_contracts --base-url <url> [--allow-domain <host>] [--allowlist <hosts>] [--storage-state <file>] [--openapi-url <url>] [--graphql-url <url>] [--timeout-ms <ms>] [--out <file>] [--dry-run]",
    values: [
      "base-url",
      "allow-domain",
      "allowlist",
      "storage-state",
      "openapi-url",
      "graphql-url",
      "out",
      "timeout-ms",
    ],
    switches: ["dry-run"],
    failsInOneLine: true,
  },
  async (flags, terminal) => {
    const baseUrl = flags.required("base-url");
    const allowedDomains = allowedDomainsOf(flags, baseUrl);
    const host = normalizeDomain(baseUrl);
    // Checked before the storage state is read and before anything is sent.
    if (!isHostAllowed(host, allowedDomains))
      throw new Error(`Base URL host ${host} is not in the allowlist`);
    const stateFile = flags.text("storage-state");
    const storageState = storageStateOf(
      stateFile && (await readJsonFile(path.resolve(terminal.cwd, stateFile))),
    );

    // Addresses given by flag replace the built-in paths and are not added to them. An address
    // outside the allowlist is dropped without a warning, so a list may end up empty.
    const planned = (flag: string, paths: readonly string[]) =>
      (flags.has(flag) ? flags.all(flag) : paths)
        .map((address) => joinUrl(baseUrl, address))
        .filter((url) => isUrlAllowed(url, allowedDomains));
    const plannedOpenApiProbes = planned("openapi-url", OPENAPI_PATHS);
    const plannedGraphQLProbes = planned("graphql-url", GRAPHQL_PATHS);
    const generatedAt = new Date(terminal.now()).toISOString();
    const head = { ok: true, schemaVersion: 1, generatedAt, baseUrl, allowedDomains } as const;
    if (flags.has("dry-run")) {
      const plan = { dryRun: true, plannedOpenApiProbes, plannedGraphQLProbes };
      return deliverJson(terminal, flags.text("out"), { ...head, ...findingsOf([]), ...plan });
    }

    const options = { allowedDomains, storageState, timeoutMs: flags.number("timeout-ms") };
    const probes: FetchResult[] = [];
    // GraphQL is asked even when an OpenAPI document was found. The two awaits run in the order
    // written, so `probes` keeps the order of the requests.
    const found = [
      ...(await firstPublished(
        plannedOpenApiProbes,
        { ...options, headers: ACCEPT_JSON },
        (answer, url) => normalizeOpenApi(answer, { url, baseUrl, allowedDomains }),
        probes,
      )),
      ...(await firstPublished(
        plannedGraphQLProbes,
        { ...options, ...INTROSPECTION },
        normalizeGraphQLIntrospection,
        probes,
      )),
    ];
    // The last spread replaces `warnings`. That loses nothing, because without findings the list
    // from `findingsOf` is empty.
    const document: ContractsDocument = {
      ...head,
      ...findingsOf(found),
      ...(found.length === 0 && { warnings: [NOTHING_FOUND, ...withoutAnswer(probes)] }),
    };
    await deliverJson(terminal, flags.text("out"), document);
  },
);
