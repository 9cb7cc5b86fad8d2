import { createHash } from "node:crypto";
import { isPlainRecord, plainText } from "../../../../shared/values/index.ts";
import {
  holdsMutatingWord,
  isReadMethod,
  isUrlAllowed,
  joinUrl,
  pathParametersOf,
} from "../../../../shared/web-systems/index.ts";
import { contractKey, hasAnswered, isFullerForm, isReadLikeContract } from "../contracts-document.ts";
import { slugOfUrl } from "./action-texts.ts";
import type { Evidence, LearnedContract, LearnedPage } from "./evidence.ts";

const MAX_ID = 80;
const MAX_FIELDS = 120;
const MAX_BUTTONS = 20;

export type CatalogueField = NonNullable<LearnedContract["requestFields"]>[number] & {
  readonly fromPage?: true;
};
export type CatalogueContract = ReturnType<typeof catalogued>;

/** One operation, with every record of it that the evidence holds. */
export interface CatalogueEntry {
  /** The record that counts. Its id is the only one of its kind. */
  readonly contract: CatalogueContract;
  /** Under their own ids, which the steps of an action may name. */
  readonly sightings: readonly CatalogueContract[];
}

interface Candidate {
  readonly given: LearnedContract | undefined;
  readonly isDiscovered?: true;
  readonly page?: LearnedPage;
}

function candidatesOf({ scan, discovered }: Evidence): Candidate[] {
  const ofPage = (page: LearnedPage) =>
    [...(page.networkContracts ?? []), ...(page.formContracts ?? []).map((form) => form.apiContract)].map(
      (given) => ({ given, page }),
    );
  return [
    ...(discovered?.contracts ?? []).map((given) => ({ given, isDiscovered: true as const })),
    ...(scan?.apiContracts ?? []).map((given) => ({ given })),
    ...(scan?.pages ?? []).flatMap(ofPage),
  ];
}

/** With one for each parameter of the path, and with the place of those whose record only implies it. */
function fieldsOfContract(given: LearnedContract, endpoint: string): CatalogueField[] {
  const inPath = pathParametersOf(endpoint);
  const listed = (given.requestFields ?? []).filter(isPlainRecord).map((field, index): CatalogueField => {
    if (field.in === "path") return { ...field, required: true };
    // Such as the token against forged requests, which the executor reads from the form before it sends.
    if (field.type === "hidden") return { ...field, fromPage: true };
    return !field.in && index < (given.queryFieldCount ?? 0) ? { ...field, in: "query" } : field;
  });
  const unlisted = inPath.filter(
    (name) => !listed.some((field) => field.in === "path" && field.name === name),
  );
  const added = unlisted.map((name) => ({ name, in: "path", type: "string", required: true }));
  return [...added, ...listed].slice(0, MAX_FIELDS);
}

function riskOf(given: LearnedContract, method: string): string {
  const stated = given.risk || "submit";
  // A GET that its record calls a write stays one.
  const isWeighed = stated === "read" || (stated === "submit" && !(given.risk && isReadMethod(method)));
  if (!isWeighed) return stated;
  return isReadLikeContract(given) ? "read" : "submit";
}

function catalogued(given: LearnedContract, endpoint: string, { isDiscovered, page }: Candidate) {
  const method = (given.method || "GET").toUpperCase();
  return {
    id: (plainText(given.id) || `${method.toLowerCase()}-${slugOfUrl(endpoint)}`).slice(0, MAX_ID),
    source: given.source || (isDiscovered ? "openapi" : "scan"),
    authoritative: isDiscovered || given.authoritative || undefined,
    endpoint,
    method,
    risk: riskOf(given, method),
    operationId: given.operationId || undefined,
    summary: given.summary || undefined,
    graphqlOperation: given.graphqlOperation,
    bodyOperation: given.bodyOperation,
    fixedBody: given.fixedBody,
    turnedBy: given.turnedBy,
    contentType: given.contentType || (method === "GET" ? "query" : "form"),
    requestFields: fieldsOfContract(given, endpoint),
    requestSchema: given.requestSchema,
    responseSchema: given.responseSchema,
    responseShape: given.responseShape ?? {},
    submitButtons: (given.submitButtons ?? []).slice(0, MAX_BUTTONS),
    formPage: given.formPage,
    seenToRead: given.seenToRead,
    knownStaticEndpoint: Boolean(given.knownStaticEndpoint),
    needsSubmitProbe: Boolean(given.needsSubmitProbe),
    probePolicy: given.probePolicy ?? {},
    sourcePage: {
      title: page?.title ?? "",
      url: given.formPage ?? page?.url ?? "",
      urlPattern: page?.urlPattern ?? "",
    },
  };
}

/**
 * A page that was opened has shown none of the fields by which its own form searches it. Of a form that is posted the
 * recording has the names, but neither what they mean nor the page's charset.
 */
function searchOn(
  list: CatalogueContract,
  form: CatalogueContract,
  page?: LearnedPage,
): CatalogueContract | undefined {
  const isPosted = !isReadMethod(form.method);
  const isSearch =
    form.source === "static-form" &&
    form.requestFields.some(({ fromPage }) => !fromPage) &&
    !form.submitButtons.some(holdsMutatingWord) &&
    // Its page is opened anew for each search. One to which a click has led may have no address of its own.
    (!isPosted || (form.risk === "read" && page !== undefined && !page.source));
  if (!isSearch || list.source !== "har" || list.responseSchema) return undefined;
  const turning = list.turnedBy?.name;
  const own = form.requestFields.filter(({ name }) => !turning || name !== turning);
  const others = list.requestFields.filter(({ name }) => own.every((one) => one.name !== name));
  const { authoritative, fixedBody, turnedBy } = list;
  const asRecorded = isPosted && { authoritative, fixedBody: { ...form.fixedBody, ...fixedBody } };
  return { ...form, ...asRecorded, turnedBy, requestFields: [...own, ...others] };
}

/** Where scripts fill a page, its own fields say what the request for that takes, and which values there are. */
function withShownFields(contract: CatalogueContract, pages: readonly LearnedPage[]): CatalogueContract {
  const shown = pages
    .filter(({ filledBy }) => filledBy === contract.endpoint)
    .flatMap(({ inputs = [] }) => inputs);
  const requestFields = contract.requestFields.map((field) => {
    const input = shown.find(({ name }) => name && name === field.name);
    if (!input) return field;
    const { label, type, options, examples = field.examples } = input;
    return { ...field, label, type, options, examples };
  });
  return { ...contract, requestFields };
}

/** The executor finds a contract by its id, so of two with the same one the second would send the first. */
function withOwnIds(entries: readonly CatalogueEntry[]): CatalogueEntry[] {
  const taken = new Set<string>();
  return entries.map(({ contract, sightings }) => {
    const digest = createHash("sha256").update(contractKey(contract)).digest("hex").slice(0, 6);
    const id = taken.has(contract.id) ? `${contract.id.slice(0, MAX_ID - 7)}-${digest}` : contract.id;
    taken.add(id);
    return { contract: { ...contract, id }, sightings };
  });
}

/** A list's selection is often such a form, which a script sends. It would hide the real form of the same address. */
const isFormWithoutButton = ({ source, method, submitButtons }: LearnedContract) =>
  source === "static-form" && method === "POST" && submitButtons?.length === 0;

/** In the order in which they were first seen. The last record counts, but a scan's never above an authoritative one. */
export function buildApiContractCatalog(evidence: Evidence): CatalogueEntry[] {
  const { baseUrl, allowedDomains } = evidence.spec;
  const entries = new Map<string, CatalogueEntry>();
  for (const candidate of candidatesOf(evidence)) {
    const { given, isDiscovered } = candidate;
    const written = plainText(given?.endpoint).trim();
    const endpoint = written && joinUrl(baseUrl, written);
    // A hint that no request has confirmed is a guess.
    if (!given || given.verified === false || given.oneRecord || !isUrlAllowed(endpoint, allowedDomains))
      continue;
    if (isFormWithoutButton(given) || !hasAnswered(given)) continue;
    const seen = catalogued(given, endpoint, candidate);
    const known = entries.get(contractKey(seen));
    const search = known && searchOn(known.contract, seen, candidate.page);
    const keepsKnown =
      known && ((known.contract.authoritative && !isDiscovered) || isFullerForm(known.contract, seen));
    entries.set(contractKey(seen), {
      contract: search ?? (keepsKnown ? known.contract : seen),
      sightings: [...(known?.sightings ?? []), seen],
    });
  }
  const pages = evidence.scan?.pages ?? [];
  return withOwnIds(
    [...entries.values()].map(({ contract, sightings }) => ({
      contract: {
        ...withShownFields(contract, pages),
        ...(sightings.some(({ seenToRead }) => seenToRead) && { risk: "read" }),
      },
      sightings,
    })),
  );
}
