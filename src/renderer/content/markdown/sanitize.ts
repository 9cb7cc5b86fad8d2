import createSanitizer from "dompurify";
import { sanitizeUrl } from "./addresses.ts";

const sanitizer = createSanitizer(window);

/** Addresses of other schemes are removed. Only media may carry their bytes in the address. */
const ALLOWED_ADDRESSES = /^(?:(?:https?|mailto|file|blob|app-file):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i;

/**
 * What reaches beyond its own place in the page: styles for everything, labels that press a control elsewhere,
 * layers above the window, and forms that pass for the application's own.
 */
const FORBID_TAGS = [
  ..."style form label button select option optgroup datalist textarea fieldset dialog map area".split(" "),
];
const FORBID_ATTR = "for form popover popovertarget popovertargetaction autofocus accesskey slot".split(" ");

sanitizer.addHook("uponSanitizeElement", (node) => {
  if (node instanceof Element && node.localName === "input" && node.getAttribute("type") !== "checkbox")
    node.remove();
});

// Still in a document that loads nothing: an image must know how to load before it comes into the page.
sanitizer.addHook("afterSanitizeAttributes", (node) => {
  if (node.localName === "img") {
    dropForeignAddress(node, "src", "image");
    node.setAttribute("loading", "lazy");
    node.setAttribute("referrerpolicy", "no-referrer");
  } else if (node.localName === "a" && dropForeignAddress(node, "href", "link")) {
    node.setAttribute("target", "_blank");
    node.setAttribute("rel", "noopener noreferrer");
  }
});

/**
 * An answer may also write its links and images as markup. A relative address there would lead to the application's
 * own page. True when the address stays.
 */
function dropForeignAddress(node: Element, name: "href" | "src", kind: "link" | "image"): boolean {
  const isFine = sanitizeUrl(node.getAttribute(name) ?? "", kind) !== null;
  if (!isFine) node.removeAttribute(name);
  return isFine;
}

/** Markup made of an answer, without anything that could act on the page around it. */
export function sanitizeMarkdownHtml(markup: string): DocumentFragment {
  const clean = sanitizer.sanitize(markup, {
    RETURN_DOM_FRAGMENT: true,
    ALLOWED_URI_REGEXP: ALLOWED_ADDRESSES,
    SANITIZE_NAMED_PROPS: true,
    FORBID_TAGS,
    FORBID_ATTR,
  });
  return clean ?? new DocumentFragment();
}

/** Parts of a drawing refer to each other by ids, which the renderer makes unique. */
export function sanitizeDrawing(markup: string): DocumentFragment {
  const clean = sanitizer.sanitize(markup, {
    RETURN_DOM_FRAGMENT: true,
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ["style"],
  });
  return clean ?? new DocumentFragment();
}
