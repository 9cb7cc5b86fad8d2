/*
 * Many lists open with a limit of their own: this month's dates, the open orders, one department. A search takes it
 * along, and whoever did not ask for it would take "none" for the whole truth.
 */
import { fieldsOf, textOf } from "../../../../shared/values/index.ts";
import { isReadMethod } from "../../../../shared/web-systems/index.ts";
import { methodOf, type PlanOperation } from "../plan/operation.ts";
import { type Preset, presetsIn } from "./controls.ts";
import type { Exchange } from "./exchange.ts";
import { hasFurtherEntries } from "./further-pages.ts";
import { formSentTo } from "./html.ts";

type Limit = Pick<Preset, "name" | "shown" | "isChoice">;

/** What the caller has chosen, and not the page. */
function givenIn({ url = "", body, proposed = [] }: PlanOperation): string[] {
  const names = [...new URL(url).searchParams.keys(), ...Object.keys(fieldsOf(body))];
  return names.filter((name) => !proposed.includes(name));
}

/** Those of a search form. Its hidden fields and what cannot be left open, such as the order of the rows, limit nothing. */
const limitsOfForm = (form = "") =>
  presetsIn(form).filter(({ value, isHidden, canBeEmpty }) => value && !isHidden && canBeEmpty);

function limitsOfBody({ body, proposed = [] }: PlanOperation): Limit[] {
  const members = fieldsOf(body);
  return proposed
    .filter((name) => members[name] === true || textOf(members[name]) !== "")
    .map((name) => ({ name, shown: String(members[name]), isChoice: false }));
}

/** What limits a search that nobody has asked to be limited. `sent` is the operation with what its page has added. */
export function limitsOf(operation: PlanOperation, sent: PlanOperation, answer: Exchange): Limit[] {
  const { url = "", formPage, turnedBy } = operation;
  const given = [...givenIn(operation), turnedBy?.name];
  const html = sent.formHtml ?? answer.directPage;
  const known = { fields: formPage?.names ?? [], method: methodOf(operation).toLowerCase() };
  const all = html
    ? limitsOfForm(formSentTo(html, formPage?.url ?? url, url, known))
    : limitsOfBody(operation);
  return all.filter(({ name }) => !given.includes(name));
}

/** A page that was only opened has the limits of the search on it, for which there is another tool. */
export function noteOfSearchOn({ url = "", searches = [] }: PlanOperation, { directPage }: Exchange) {
  const forms = searches.map((endpoint) => formSentTo(directPage, url, endpoint));
  const limits = forms.flatMap((form) => limitsOfForm(form));
  return limits.length > 0
    ? `This page shows only what fits ${told(limits)}, its own proposal. Another tool of this system searches the list without that: use it before you say how many there are, or that there is none.`
    : undefined;
}

/** The same request with these left empty. */
export function without(limits: readonly Limit[], operation: PlanOperation): PlanOperation {
  const { url = "", body } = operation;
  const names = limits.map(({ name }) => name);
  const choices = limits.flatMap(({ name, isChoice }) => (isChoice ? name : []));
  const emptied = (pairs: URLSearchParams) => {
    const open = names.filter((name) => !choices.includes(name) && !pairs.has(name));
    const sent = [...pairs, ...open.map((name): [string, string] => [name, ""])];
    return String(
      new URLSearchParams(
        sent
          .filter(([name]) => !choices.includes(name))
          .map(([name, value]): [string, string] => [name, names.includes(name) ? "" : value]),
      ),
    );
  };
  if (isReadMethod(methodOf(operation))) {
    const target = new URL(url);
    target.search = emptied(target.searchParams);
    return { ...operation, url: target.href };
  }
  if (typeof body === "string") return { ...operation, body: emptied(new URLSearchParams(body)) };
  const members = fieldsOf(body);
  const open = names.map((name) => [name, members[name] === true ? false : ""]);
  return { ...operation, body: { ...members, ...Object.fromEntries(open) } };
}

/** What the search form holds differs between the two answers in any case. */
const listIn = ({ body }: Exchange) =>
  typeof body === "string"
    ? body
        .replace(/\{[^{}]*\}/g, "")
        .replace(/ +/g, " ")
        .replace(/ +$/gm, "")
    : body;

const told = (limits: readonly Limit[]) => limits.map(({ name, shown }) => `${name} = ${shown}`).join(", ");

/**
 * Which of two answers holds, by what the system says: the one with the page's own limits, or the one without. A search
 * that is limited less has all that the other has, unless the system does not answer it, or in another order.
 */
export function widerOf(limits: readonly Limit[], own: Exchange, wide: Exchange | undefined) {
  const [mine, theirs] = [listIn(own), wide && listIn(wide)];
  if (wide && JSON.stringify(theirs) === JSON.stringify(mine)) return { answer: own };
  if (wide && !hasFurtherEntries(theirs, mine))
    return {
      answer: wide,
      limits: `By itself the page shows only what fits ${told(limits)}. Nobody asked for that, so this answer is without it. Give these values to get the page's own list.`,
    };
  return {
    answer: own,
    limits: `The page has sent along ${told(limits)}, which nobody asked for, and the system does not answer as well without that. So this may NOT be the whole list: ask again with wider values before you say how many there are, or that there is none.`,
  };
}
