import { distinct } from "../../../shared/values/index.ts";
import type { EvidenceCorpus } from "../claims/evidence-corpus.ts";
import { findLinks, type WrittenLink } from "../claims/source-urls.ts";

const CODE = /^ *(`{3,}|~{3,})[\s\S]*?(?:^ *\1|(?![\s\S]))/gm;
const LOCAL_HOST = /^(?:localhost|127\.|0\.0\.0\.0|\[::1\]|192\.168\.|10\.)/;
/** What a caption or a definition sets around an address, once the address has given way to its site. */
const CAPTION_BEFORE = /!?\[([^\]\n]{0,300})\]\($/;
const DEFINITION_BEFORE = /^( {0,3}\[[^\]\n]{1,100}\]):[ \t]*<?$/m;

export interface LinksCheck {
  /** Each word of the answer, without the addresses that no source holds. */
  readonly assistant: string;
  /** The sites that the removed addresses named. */
  readonly inventedSites: readonly string[];
}

/** Takes the address off the links that the model made up: a caption stays as it is, a bare link becomes its site's name. */
export function withoutInventedAddresses(
  answer: string,
  corpus: EvidenceCorpus,
  { hasResearched }: { readonly hasResearched: boolean },
): LinksCheck {
  const code = [...answer.matchAll(CODE)].map(
    ({ 0: block, index }) => [index, index + block.length] as const,
  );
  const isCode = ({ start }: WrittenLink) => code.some(([from, to]) => start >= from && start < to);
  // "Look at this site" is advice; a page from memory is invented.
  const isAdvice = ({ url }: WrittenLink) => !hasResearched && new URL(url).pathname === "/";
  const invented = findLinks(answer).filter(
    (link) => !isCode(link) && !LOCAL_HOST.test(siteOf(link)) && !isAdvice(link) && !corpus.holdsLink(link),
  );
  return {
    assistant: invented.reduceRight(withoutAddress, answer),
    inventedSites: distinct(invented.map(siteOf)),
  };
}

const siteOf = ({ url }: WrittenLink): string => new URL(url).host.replace(/^www\./, "");

function withoutAddress(answer: string, link: WrittenLink): string {
  const before = answer.slice(0, link.start);
  const caption = CAPTION_BEFORE.exec(before);
  if (!caption) {
    const behind = answer.slice(link.end);
    const isAngled = before.endsWith("<") && behind.startsWith(">");
    const words = (isAngled ? before.slice(0, -1) : before).replace(DEFINITION_BEFORE, (found, mark, at) =>
      at + found.length === before.length ? `${mark} ` : found,
    );
    return `${words}${siteOf(link)}${isAngled ? behind.slice(1) : behind}`;
  }
  const behind = answer.slice(link.longEnd).replace(/^[^)\n]*\)/, "");
  const words = findLinks(caption[1] ?? "").length > 0 ? siteOf(link) : caption[1];
  return before.slice(0, caption.index) + words + behind;
}
