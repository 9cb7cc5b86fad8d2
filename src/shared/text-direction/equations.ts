/* Equations in Arabic words, which programs set from the left as any other. */

/** A formula among Arabic words, as in "السرعة = 9.8 m/s". */
const FORMULA = /(?:a|\([^#()]*\))(?:(?:[=a]|\([^#()]*\))*(?:a|\([^#()]*\)))?|./g;
/** Each stands beside the one that it becomes when what is around it changes places. */
const SIDED = "()[]{}⟨⟩<>≤≥⩽⩾≪≫≲≳⊂⊃⊆⊇∈∋→←⟶⟵⇒⇐⟹⟸↦↤⇀↼↪↩";

interface Part {
  readonly nodeType: number;
  readonly childNodes: Iterable<Part>;
  textContent: string | null;
}

const isElement = ({ nodeType }: Part) => nodeType === 1;

/** What stands above an arrow is none of its signs. */
function turn(part: Part): void {
  const inner = [...part.childNodes].filter(isElement);
  const place = SIDED.indexOf(part.textContent?.trim() || " ");
  if (inner.length) for (const one of inner) turn(one);
  else if (place >= 0) part.textContent = SIDED.charAt(place % 2 ? place - 1 : place + 1);
}

/**
 * The parts of an equation in the order in which they are to be set, so that it is read from the right. `kinds` has a sign for
 * each of them: # for Arabic words, < for relations and arrows, = for operators and blanks, brackets, and a for others.
 */
export function equationFromTheRight<Own extends Part>(parts: readonly Own[], kinds: string): Own[] {
  const groups = [...kinds.matchAll(FORMULA)].map(({ 0: group, index }) => {
    const own = parts.slice(index, index + group.length);
    if (/^[()<]$/.test(group)) own.forEach(turn);
    return own;
  });
  return groups.reverse().flat();
}
