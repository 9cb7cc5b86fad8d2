import { fieldsOf, listOf, numberOf, parseJson, textOf } from "../../../../shared/values/index.ts";
import { errorText } from "../../../base/index.ts";
import { textForm, valueAtPath } from "../plan/bindings.ts";
import { methodOf, type PlanOperation } from "../plan/operation.ts";
import { type Run, redactUrl } from "../run.ts";
import { type Exchange, exchange, readingOnly, type Transport } from "./exchange.ts";
import { labelOf, stringifyApiBody } from "./request.ts";

const DEFAULT_PAGES = 20;
const MAX_PAGINATION_PAGES = 50;
const AGGREGATE_CHARS = 12_000;

/** Null when the operation does not say enough to ask for a next page. */
function pagingOf(operation: PlanOperation) {
  const given = fieldsOf(operation.pagination);
  const [mode, itemsPath] = [textOf(given.mode), textOf(given.itemsPath)];
  const param = textOf(given.param) || (mode === "cursor" ? "cursor" : "");
  if (!["page", "offset", "cursor"].includes(mode) || !itemsPath || !param || methodOf(operation) !== "GET")
    return null;
  return {
    mode,
    param,
    itemsPath,
    nextPath: textOf(given.nextPath),
    start: numberOf(given.start) ?? (mode === "page" ? 1 : 0),
    size: numberOf(given.size) ?? 0,
    maxPages: Math.min(Math.max(numberOf(given.maxPages) || DEFAULT_PAGES, 1), MAX_PAGINATION_PAGES),
  };
}

type Paging = NonNullable<ReturnType<typeof pagingOf>>;

/** Empty when the last page names no cursor. */
function nextValue(
  { mode, start, size, nextPath }: Paging,
  pages: number,
  items: number,
  lastPage: unknown,
): string {
  if (mode === "page") return String(start + pages);
  if (mode === "offset") return String(start + (size ? pages * size : items));
  return nextPath && textForm(valueAtPath(lastPage, nextPath) ?? "");
}

async function gatherPages(
  run: Run,
  transport: Transport,
  operation: PlanOperation,
  paging: Paging,
  first: Exchange,
) {
  const itemsOf = (page: unknown) => listOf(valueAtPath(page, paging.itemsPath));
  let lastPage = parseJson(first.text);
  let items = itemsOf(lastPage);
  let pages = 1;
  const stopped = (reason: string) => ({
    items,
    pages,
    stopped: pages >= paging.maxPages ? "max-pages" : reason,
  });
  while (pages < paging.maxPages) {
    const value = nextValue(paging, pages, items.length, lastPage);
    if (!value) return stopped("no-cursor");
    const url = new URL(operation.url ?? "");
    url.searchParams.set(paging.param, value);
    const { status, ok, text } = await exchange(readingOnly(transport), {
      url: url.href,
      method: "GET",
      headers: operation.headers ?? {},
    });
    run.sinks.events.push({ type: "apiRequest:page", page: pages + 1, url: redactUrl(url.href), status, ok });
    if (!ok) return stopped(`page-${status}`);
    lastPage = parseJson(text);
    const received = itemsOf(lastPage);
    items = items.concat(received);
    pages++;
    if (paging.mode === "cursor") continue;
    if (received.length === 0) return stopped("empty-page");
    if (received.length < paging.size) return stopped("last-page");
  }
  return stopped("max-pages");
}

/** Never fails the operation, whose first answer stands. The aggregate says why it ends where it does. */
export async function paginateApi(run: Run, transport: Transport, operation: PlanOperation, first: Exchange) {
  const paging = pagingOf(operation);
  if (!paging || !first.ok) return;
  try {
    const { items, pages, stopped } = await gatherPages(run, transport, operation, paging, first);
    const counts = { pages, total: items.length, stopped };
    const text = stringifyApiBody(items, operation.maxChars || AGGREGATE_CHARS);
    run.sinks.extracted.push({
      label: `${labelOf(operation)} (all pages)`,
      text,
      paginated: true,
      ...counts,
    });
    run.sinks.events.push({ type: "pagination:done", ...counts });
  } catch (error) {
    run.sinks.events.push({ type: "pagination:stopped", reason: errorText(error) });
  }
}
