import type { DomNode, FormatCallback } from "html-to-text";
import { type SmallPlace, writtenSmall } from "../../shared/small-signs/index.ts";

const textOf = (node: DomNode | null | undefined): string =>
  node?.data ?? node?.children?.map(textOf).join("") ?? "";

const small =
  (place: SmallPlace): FormatCallback =>
  (element, walk, builder) => {
    // The parser knows its neighbours, which the converter's types leave out.
    const before = textOf((element as DomNode & { readonly prev?: DomNode | null }).prev);
    builder.pushWordTransform((word) => writtenSmall(place, word, before));
    walk(element.children, builder);
    builder.popWordTransform();
  };

/** For the converter of HTML mails: 10⁵ would read as 105, and x₂ as x2. */
export const SMALL_FORMATTERS = { sup: small("sup"), sub: small("sub") };
export const SMALL_SELECTORS = Object.keys(SMALL_FORMATTERS).map((name) => ({
  selector: name,
  format: name,
}));
