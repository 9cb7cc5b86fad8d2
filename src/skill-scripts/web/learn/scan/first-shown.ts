/*
 * An older list opens by its address, and its scripts write the number of the next page into a hidden field of the form
 * that they send. Recorded is then a later page, while the list begins with what the form held at first.
 */
import type { Request } from "playwright-core";
import type { PageSnapshot } from "../../in-page/page-snapshot.ts";
import { resolveReference, stripQuery } from "../common/addresses.ts";

const NUMBER = /^\d{1,6}$/;

/** What the forms of the page that was opened last held before anything was clicked. */
export class FirstShown {
  #forms: { readonly address: string; readonly sent: PageSnapshot["forms"][number]["sent"] }[] = [];

  note(pageUrl: string, { baseUri, forms }: Pick<PageSnapshot, "baseUri" | "forms">): void {
    this.#forms = forms.map(({ action, sent }) => ({
      address: stripQuery(action ? resolveReference(baseUri, action) : pageUrl),
      sent,
    }));
  }

  /** The numbers in place of which the request may have others. Where the rows of a list have one form each, none is the first. */
  numbersOf(request: Request): Record<string, string> {
    const address = request.isNavigationRequest() ? stripQuery(request.url()) : "";
    const held = this.#forms.filter((form) => form.address === address).flatMap(({ sent }) => sent);
    const isOnly = ({ name, value }: (typeof held)[number]) =>
      held.every((other) => other.name !== name || other.value === value);
    return Object.fromEntries(
      held.filter((one) => NUMBER.test(one.value) && isOnly(one)).map(({ name, value }) => [name, value]),
    );
  }
}
