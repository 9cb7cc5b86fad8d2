import { fieldsOf } from "../../../../shared/values/index.ts";
import { type ApiContract, joinUrl } from "../../../../shared/web-systems/index.ts";
import type { ScanDocument } from "../../model/index.ts";
import { namesRecord, urlPattern } from "../common/addresses.ts";
import { readablePages } from "../scan/scan-document.ts";

const answersWithData = ({ authoritative, responseSchema, responseShape }: ApiContract) =>
  Boolean(authoritative || responseSchema) || fieldsOf(responseShape).type === "json";

const isList = (schema: unknown) => fieldsOf(schema).type === "array";

/** Of an operation that the body names. Its thing, as "party.address" in "party.address.search", also names a page. */
function weightOfCall(
  { bodyOperation = "", responseSchema = {} }: ApiContract,
  urls: readonly string[],
): number {
  const answersWithList = [responseSchema, ...Object.values(responseSchema.properties ?? {})].some(isList);
  const thing = /([^.]+\.[^.]+)\.[^.]+$/.exec(bodyOperation)?.[1];
  const isShown =
    thing !== undefined &&
    urls.some((url) => new RegExp(`[/=]${thing.replaceAll(".", "\\.")}(?![\\w.])`).test(url));
  return Number(answersWithList) + (isShown ? 2 : 0);
}

/**
 * A crawl meets menus and settings before the records that people ask about. So what answers with data comes first.
 * The rest is weighed by its signs of a collection of records, and by how many links lead there.
 */
export function rankByUse(operations: readonly ApiContract[], scan: ScanDocument): ApiContract[] {
  const patternOf = (url: string) => urlPattern(joinUrl(scan.baseUrl, url));
  const collectionOf = (url: string) => patternOf(url).replace(/\/:id$/, "");
  const pages = readablePages(scan.pages);
  const links = pages.flatMap((page) => page.links.map(({ url }) => url));
  const linkCounts = new Map<string, number>();
  for (const collection of links.map(collectionOf))
    linkCounts.set(collection, (linkCounts.get(collection) ?? 0) + 1);

  const lists = pages.filter(({ tables }) =>
    tables.some(({ headers, rowCount }) => headers.length > 1 && rowCount > 0),
  );
  const signs = [
    lists.map(({ url }) => url),
    links.filter((url) => patternOf(url) !== collectionOf(url) || namesRecord(url)),
    operations.filter(({ method }) => method === "POST").map(({ endpoint }) => endpoint),
  ].map((urls) => new Set(urls.map(collectionOf)));

  const urls = pages.map(({ url }) => url);
  const rated = operations.map((contract) => {
    const collection = collectionOf(contract.endpoint);
    const signCount = signs.filter((collections) => collections.has(collection)).length;
    const weight = signCount * (1 + (linkCounts.get(collection) ?? 0));
    if (contract.bodyOperation)
      return { contract, data: Number(answersWithData(contract)), weight: weightOfCall(contract, urls) };
    return { contract, data: Number(answersWithData(contract)), weight };
  });
  return rated
    .sort((left, right) => right.data - left.data || right.weight - left.weight)
    .map(({ contract }) => contract);
}
