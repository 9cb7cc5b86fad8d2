/*
 * Compares a stored contract document with a fresh one and reports what was added, removed or
 * changed. Both documents are turned into maps under keys made by the same rule, so that a
 * contract can be found again on the other side. Contracts on both sides are then compared by
 * risk, request fields and response schema, while the named data schemas are compared on their
 * own. The counts of all this decide whether there is drift, and removed contracts join certain
 * changes in the list of breaking ones.
 */
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { joinUrl } from "../../../shared/web-systems/index.ts";
import { deliverJson, jsonProgram, readJsonFile } from "../../base/index.ts";
import { contractKey } from "../model/index.ts";

type Index<Value> = ReadonlyMap<string, Value>;

/**
 * These must match the `field` names that `contractChanges` writes. Added request fields and a
 * changed response schema are reported, but do not count as breaking.
 */
const BREAKING_CHANGES = ["risk", "requestFields.removed"];

/** A skill's copy holds whole addresses where the fresh document still has the paths that were probed. */
function indexOf(document: LooseRecord, baseUrl: string): Index<LooseRecord> {
  // A contract without an endpoint is left out here, so it shows up neither as added nor as
  // removed.
  const contracts = recordsOf(document.contracts).filter(({ endpoint }) => textOf(endpoint));
  return new Map(
    contracts.map((contract) => {
      const written = textOf(contract.endpoint);
      // A path is completed with the base URL. If that yields nothing, the text stays as it was
      // written.
      const endpoint = (written.startsWith("/") && joinUrl(baseUrl, written)) || written;
      // The completed endpoint goes into the key alone; the value is the contract as the document
      // has it. Of two contracts with the same key, the later one stays.
      return [contractKey({ ...contract, method: textOf(contract.method), endpoint }), contract];
    }),
  );
}

/** Those of the first that the second lacks, in their order. */
const onlyIn = (these: Iterable<string>, those: { has(key: string): boolean }) =>
  [...these].filter((key) => !those.has(key));

/**
 * A field is known by its place and name, such as "query:page". One that moves from the query to
 * the body is therefore both removed and added, and so breaking.
 */
const fieldSetOf = ({ requestFields }: LooseRecord) =>
  new Set(recordsOf(requestFields).map((field) => `${field.in || "?"}:${field.name}`));

function contractChanges(before: LooseRecord, after: LooseRecord) {
  const [from, to] = [textOf(before.risk), textOf(after.risk)];
  const added = onlyIn(fieldSetOf(after), fieldSetOf(before));
  const removed = onlyIn(fieldSetOf(before), fieldSetOf(after));
  // A missing schema equals an empty one. The order of properties does not matter, but the order
  // within arrays, such as `required`, does.
  const answersAlike = isDeepStrictEqual(before.responseSchema ?? {}, after.responseSchema ?? {});
  // Checks that found nothing leave false, which the filter takes out. An empty list thus means
  // unchanged, and `diffContracts` relies on that.
  return [
    from !== to && { field: "risk", from, to },
    added.length > 0 && { field: "requestFields.added", values: added },
    removed.length > 0 && { field: "requestFields.removed", values: removed },
    !answersAlike && { field: "responseSchema", changed: true },
  ].filter((change) => change !== false);
}

function diffSchemas(oldDocument: LooseRecord, newDocument: LooseRecord) {
  const schemasOf = ({ dataSchemas }: LooseRecord) => new Map(Object.entries(fieldsOf(dataSchemas)));
  const [before, after] = [schemasOf(oldDocument), schemasOf(newDocument)];
  // Without the `has` check, every added schema would be listed as changed too.
  const differs = (name: string) => before.has(name) && !isDeepStrictEqual(before.get(name), after.get(name));
  return {
    added: onlyIn(after.keys(), before),
    removed: onlyIn(before.keys(), after),
    changed: [...after.keys()].filter(differs),
  };
}

/**
 * Called both ways round: fresh against stored gives the added contracts, stored against fresh the
 * removed ones.
 */
function contractsOnlyIn(these: Index<LooseRecord>, those: Index<LooseRecord>) {
  return [...these]
    .filter(([key]) => !those.has(key))
    .map(([key, { id, method, endpoint, risk }]) => ({ id, key, method, endpoint, risk }));
}

function diffContracts(oldDocument: LooseRecord, newDocument: LooseRecord) {
  // One base URL serves both documents, so that the same path gets the same key on either side.
  // The fresh document's comes first.
  const baseUrl = textOf(newDocument.baseUrl ?? oldDocument.baseUrl);
  const [before, after] = [indexOf(oldDocument, baseUrl), indexOf(newDocument, baseUrl)];
  const addedContracts = contractsOnlyIn(after, before);
  const removedContracts = contractsOnlyIn(before, after);
  // A contract that is new has no counterpart and is compared with itself. That gives no changes,
  // so it stays out of this list and is reported as added alone.
  const changedContracts = [...after]
    .map(([key, contract]) => ({
      id: contract.id,
      key,
      changes: contractChanges(before.get(key) ?? contract, contract),
    }))
    .filter(({ changes }) => changes.length > 0);
  const dataSchemaChanges = diffSchemas(oldDocument, newDocument);
  const summary = {
    added: addedContracts.length,
    removed: removedContracts.length,
    changed: changedContracts.length,
    dataSchemasAdded: dataSchemaChanges.added.length,
    dataSchemasRemoved: dataSchemaChanges.removed.length,
    dataSchemasChanged: dataSchemaChanges.changed.length,
  };
  // One breaking change among several is enough, and the entry keeps its full list of changes.
  const broken = changedContracts.filter(({ changes }) =>
    changes.some(({ field }) => BREAKING_CHANGES.includes(field)),
  );
  // Entries of `breaking` come in two shapes: removed contracts carry method, endpoint and risk,
  // changed ones carry `changes`.
  return {
    ok: true,
    schemaVersion: 1,
    drift: Object.values(summary).some((count) => count > 0),
    summary,
    breaking: [...removedContracts, ...broken],
    addedContracts,
    removedContracts,
    changedContracts,
    dataSchemaChanges,
  };
}

/** Compares the contracts that a skill has stored with those that the system has now. */
export const reportDrift = jsonProgram(
  {
    usage:
      "Usage: diff_contracts --old <stored api-contracts.json> --new <fresh api-contracts.json> [--out <file>]",
    values: ["old", "new", "out"],
    aliases: { baseline: "old", current: "new" },
    failsInOneLine: true,
  },
  async (flags, terminal) => {
    if (!flags.text("old") || !flags.text("new")) throw new Error("Missing --old or --new");
    const read = async (flag: string) =>
      fieldsOf(await readJsonFile(path.resolve(terminal.cwd, flags.text(flag))));
    // The stored document is read first, so when both files fail, the error is about that one.
    await deliverJson(terminal, flags.text("out"), diffContracts(await read("old"), await read("new")));
  },
);
