import createSanitizer from "dompurify";
import { sanitizeUrl } from "./addresses.ts";
import { WRITTEN_MARK } from "./syntax/tags.ts";

const sanitizer = createSanitizer(window);

/** Addresses of other schemes are removed. Only media may carry their bytes in the address. */
const ALLOWED_ADDRESSES = /^(?:(?:https?|mailto|file|blob|app-file):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i;

/**
 * What reaches beyond its own place in the page: styles for everything, labels that press a control elsewhere,
 * layers above the window, and forms that pass for the application's own.
 */
const FORBID_TAGS =
  "style form label button select option optgroup datalist textarea fieldset dialog map area".split(" ");
const FORBID_ATTR = "for form popover popovertarget popovertargetaction autofocus accesskey slot".split(" ");

/** Nothing loads but the `src` of an image, which goes without a referrer. */
const LOADING_TAGS = "image feimage video audio source track mglyph".split(" ");
const LOADING_ATTRIBUTES = new Set(["poster", "background", "srcset", "ping"]);
/** In a style, or an attribute of a drawing that is one. An escape can spell any of them. */
const LOADING_STYLE = /url\((?!["']?#)|(?:image|image-set|src)\(|\\/i;
const WORDED_ATTRIBUTES = /^(?:alt|title|class|data-.*|aria-.*)$/;

function wouldLoad(element: Element, name: string, value: string): boolean {
  if (name === "src") return element.localName !== "img";
  if (name.endsWith("href")) return element.localName !== "a" && !value.startsWith("#");
  return LOADING_ATTRIBUTES.has(name) || (!WORDED_ATTRIBUTES.test(name) && LOADING_STYLE.test(value));
}

sanitizer.addHook("uponSanitizeAttribute", (element, attribute) => {
  if (wouldLoad(element, attribute.attrName, attribute.attrValue)) attribute.keepAttr = false;
});

/** By these the page knows its own elements, or they move an element out of its place. */
const OUR_ATTRIBUTES = /^(?:class|data-.*|tabindex|role|overflow)$/;
const STYLE_OF_TEXT =
  /^(?:color|background-color|font-(?:size|style|weight|family)|text-(?:align|decoration.*|anchor)|vertical-align|border-(?!image).*|padding-.*|(?:max-)?width|fill.*|stroke.*)$/;

/**
 * Markup that an answer wrote may colour and align its words. It may not pass for a part of the page, and not cut off
 * or cover a part of a code block, which is copied whole.
 */
function keepToItself(element: Element): void {
  for (const name of element.getAttributeNames())
    if (OUR_ATTRIBUTES.test(name)) element.removeAttribute(name);
  if (element.localName === "svg") element.removeAttribute("transform");
  if (!element.hasAttribute("style")) return;
  const { style } = element as Element & ElementCSSInlineStyle;
  for (const property of [...style]) if (!STYLE_OF_TEXT.test(property)) style.removeProperty(property);
}

const CODE_CLASS =
  /^(?:hljs|language-|markdown-diff|markdown-(?:words|columns|source)$|markdown-mermaid-source$)|^[a-z]+_+$/;

/** A code block is copied whole, so all of it must be in sight: it keeps its text and our colours, and nothing else. */
function layCodeOpen(block: Element): void {
  for (const element of [block, ...block.querySelectorAll("*")]) {
    if (element !== block && !element.matches("code, span")) {
      element.replaceWith(...(element.localName === "br" ? ["\n"] : element.childNodes));
      continue;
    }
    const isOurs = [...element.classList].every((name) => CODE_CLASS.test(name));
    for (const name of element.getAttributeNames())
      if (name !== "class" || !isOurs) element.removeAttribute(name);
  }
}

sanitizer.addHook("uponSanitizeElement", (node) => {
  if (node instanceof Element && node.localName === "input" && node.getAttribute("type") !== "checkbox")
    node.remove();
});

// Still in a document that loads nothing: an image must know how to load before it comes into the page.
sanitizer.addHook("afterSanitizeAttributes", (node) => {
  if (node.hasAttribute(WRITTEN_MARK)) keepToItself(node);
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
    FORBID_TAGS: [...FORBID_TAGS, ...LOADING_TAGS],
    FORBID_ATTR,
  });
  for (const block of clean?.querySelectorAll("pre") ?? []) layCodeOpen(block);
  return clean ?? new DocumentFragment();
}

/** Keeps the ids, by which parts of a drawing refer to each other. */
export function sanitizeDrawing(markup: string): DocumentFragment {
  const clean = sanitizer.sanitize(markup, {
    RETURN_DOM_FRAGMENT: true,
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ["style", ...LOADING_TAGS],
  });
  return clean ?? new DocumentFragment();
}
