/* A list that comes in pages looks whole to those who see one page only, so the next one is looked at too. */
import { isUrl } from "../../../../shared/addresses/index.ts";
import { fieldsOf, isPlainRecord } from "../../../../shared/values/index.ts";
import { isReadMethod, joinUrl, tagsIn } from "../../../../shared/web-systems/index.ts";
import { PAGING_NAME } from "../../learn/scan/vocabulary.ts";
import { methodOf, type PlanOperation } from "../plan/operation.ts";
import type { Exchange } from "./exchange.ts";

/** The lines of a page's tables, and the items of all lists in JSON. */
function entriesIn(body: unknown): string[] {
  if (typeof body === "string") return body.split("\n").filter((line) => line.includes(" | "));
  if (Array.isArray(body)) return body.map((item) => JSON.stringify(item));
  return isPlainRecord(body) ? Object.values(body).flatMap(entriesIn) : [];
}

/** The line "page 2 of 5" is no entry: it stands on each page once, with other numbers. */
export function hasFurtherEntries(here: unknown, next: unknown): boolean {
  const [known, withoutNumbers] = [entriesIn(here), (entry: string) => entry.replace(/\d+/g, "")];
  const alike = (entry: string) => known.filter((one) => withoutNumbers(one) === withoutNumbers(entry));
  return entriesIn(next).some((entry) => !known.includes(entry) && alike(entry).length !== 1);
}

/** The same request for another part of the list. */
function turnedTo(next: number, name: string, operation: PlanOperation): PlanOperation {
  const { url = "", body } = operation;
  const turned = (pairs: URLSearchParams) => {
    pairs.set(name, String(next));
    return String(pairs);
  };
  if (isReadMethod(methodOf(operation))) {
    const target = new URL(url);
    target.search = turned(target.searchParams);
    return { ...operation, url: target.href };
  }
  if (typeof body === "string") return { ...operation, body: turned(new URLSearchParams(body)) };
  return { ...operation, body: { ...fieldsOf(body), [name]: next } };
}

function partAskedFor({ url = "", body }: PlanOperation, name: string): unknown {
  if (typeof body === "string") return new URLSearchParams(body).get(name) ?? undefined;
  return fieldsOf(body)[name] ?? new URL(url).searchParams.get(name) ?? undefined;
}

interface Turn {
  readonly name: string;
  readonly next: number;
}

/** The next part by the page's own links: they lead back to this address, with the next number in it. */
function linkedNext(url: string, html: string): Turn[] {
  const here = new URL(url);
  const turns = tagsIn(html, "a").flatMap((link): Turn[] => {
    const address = joinUrl(url, link.get("href") ?? "");
    if (!isUrl(address)) return [];
    const there = new URL(address);
    const name = [...there.searchParams.keys()].find((one) => PAGING_NAME.test(one));
    if (!name || there.origin + there.pathname !== here.origin + here.pathname) return [];
    const [next, now] = [there, here].map(({ searchParams }) => searchParams.get(name) ?? "");
    // The first part often has no number. Where it would be 0 the next one is 1.
    const isNext = now ? Number(next) === Number(now) + 1 : next === "1" || next === "2";
    return isNext ? [{ name, next: Number(next) }] : [];
  });
  return turns
    .sort((one, other) => one.next - other.next)
    .filter(({ next }, at) => next !== turns[at - 1]?.next);
}

function nextParts(operation: PlanOperation, html: string): Turn[] {
  const { turnedBy, url = "" } = operation;
  if (!turnedBy) return isReadMethod(methodOf(operation)) ? linkedNext(url, html) : [];
  const { name, step, first } = turnedBy;
  const next = Number(partAskedFor(operation, name) ?? first) + step;
  return Number.isNaN(next) ? [] : [{ name, next }];
}

/**
 * What the caller has to know of a list that has more pages than this one, else undefined. `read` answers what the
 * system says to another request, and undefined after a failure.
 */
export async function noteOfFurtherPages(
  operation: PlanOperation,
  { body, directPage }: Pick<Exchange, "body" | "directPage">,
  read: (operation: PlanOperation) => Promise<unknown>,
): Promise<string | undefined> {
  if (entriesIn(body).length === 0) return undefined;
  for (const { name, next } of nextParts(operation, directPage))
    if (hasFurtherEntries(body, await read(turnedTo(next, name, operation))))
      return `This is only one page of the list, which goes on. Ask for ${name} ${next} next, and so on, before you count, add up or say that something is not there.`;
  return undefined;
}
