/* Which request an action sends. In doubt none: a wrong one would act on the user's live system. */
import { joinUrl } from "../../../../shared/web-systems/index.ts";
import { jsonType } from "../schemas.ts";
import type { SpecAction } from "../spec.ts";
import type { CatalogueContract, CatalogueEntry } from "./catalogue.ts";

/** The finaliser's first steps for an action that it made of a contract, and of a control on a page. */
const CONTRACT_STEP = /^Use learned API contract (.+?)\.?$/;
const CONTROL_STEP = /^Start from (.+?)\.?$/;

const isForm = ({ source }: CatalogueContract) => source === "static-form";

/** The executor builds a query, a form or a JSON object, and nothing else. */
function canBeSent({ graphqlOperation, contentType, requestSchema }: CatalogueContract): boolean {
  return !graphqlOperation && contentType !== "text" && jsonType(requestSchema) !== "array";
}

function isWithinRisk({ risk }: SpecAction, contract: CatalogueContract): boolean {
  if (risk === "destructive") return true;
  return contract.risk === "read" || (risk === "submit" && contract.risk === "submit");
}

/** Forms with one address differ by their hidden fields, and only one of them is in the catalogue. */
function standsFor(contract: CatalogueContract, sighting: CatalogueContract): boolean {
  return (
    !isForm(contract) || !isForm(sighting) || `${contract.submitButtons}` === `${sighting.submitButtons}`
  );
}

function entriesSeenAs(entries: readonly CatalogueEntry[], fits: (sighting: CatalogueContract) => boolean) {
  return entries.filter(({ contract, sightings }) =>
    sightings.some((sighting) => fits(sighting) && standsFor(contract, sighting)),
  );
}

function entriesNamed(name: string, entries: readonly CatalogueEntry[], baseUrl: string): CatalogueEntry[] {
  const [method, endpoint] = name.split(" ");
  if (!endpoint) return entriesSeenAs(entries, ({ id }) => id === name);
  return entriesSeenAs(
    entries,
    (seen) => seen.method === method && seen.endpoint === joinUrl(baseUrl, endpoint),
  );
}

/** What a page asks for by itself. A request that other pages send too belongs to their frame. */
function entriesOfPage(address: string, entries: readonly CatalogueEntry[]): CatalogueEntry[] {
  const seen = entriesSeenAs(entries, ({ sourcePage }) => sourcePage.url === address);
  const isOwn = ({ sightings }: CatalogueEntry) =>
    sightings.every(({ sourcePage }) => [address, ""].includes(sourcePage.url));
  return seen.filter(isOwn);
}

function candidatesFor(action: SpecAction, entries: readonly CatalogueEntry[], baseUrl: string) {
  const address = /^(?:https?:\/)?\//i.test(action.entry) ? joinUrl(baseUrl, action.entry) : "";
  const isAtAddress = ({ contract }: CatalogueEntry) => contract.endpoint === address;
  const namedBy = (form: RegExp) => action.steps.map((step) => form.exec(step)?.[1]).find(Boolean);
  const named = namedBy(CONTRACT_STEP);
  if (named) return entriesNamed(named, entries, baseUrl).filter((entry) => !address || isAtAddress(entry));

  const writes = action.risk === "submit" || action.risk === "destructive";
  const ofItsKind = entries.filter(({ contract }) => (contract.risk !== "read") === writes);
  const controlPage = namedBy(CONTROL_STEP);
  const isLinkToRead = !writes && address && address !== controlPage;
  if (controlPage && !isLinkToRead) {
    // Its entry is only the page that shows the control, which has many.
    const label = action.name.replace(/^(?:Handle|Open) /, "");
    const isItsForm = ({ sourcePage, submitButtons }: CatalogueContract) =>
      sourcePage.url === address && submitButtons[0] === label;
    return entriesSeenAs(ofItsKind, isItsForm);
  }
  if (!address) return writes ? [] : ofItsKind;
  const atAddress = ofItsKind.filter(isAtAddress);
  if (atAddress.length > 0) return atAddress;
  // Beside a request of another kind, which may be the one that fills the page, it could be any side request.
  const ofPage = entriesOfPage(address, entries);
  const hasOther = ofPage.some((entry) => !ofItsKind.includes(entry) && !isForm(entry.contract));
  return hasOther && !writes ? [] : ofPage.filter((entry) => ofItsKind.includes(entry));
}

/** Null unless exactly one contract fits. */
export function contractForAction(
  action: SpecAction,
  catalogue: readonly CatalogueEntry[],
  baseUrl: string,
): CatalogueContract | null {
  const [only, second] = candidatesFor(action, catalogue, baseUrl).map(({ contract }) => contract);
  return only && !second && canBeSent(only) && isWithinRisk(action, only) ? only : null;
}
