/** The keys of the tool servers of learned web systems begin with it, and so do the names of their tools. */
export const LEARNED_TOOL_PREFIX = "web_learned_";

export const isLearnedSystemTool = (name: string): boolean => name.startsWith(LEARNED_TOOL_PREFIX);

/** "web_learned_crm_crm__query_orders" gives "crm: query orders". A long name has the system only once. */
export function learnedToolWords(name: string): string {
  const words = name.slice(LEARNED_TOOL_PREFIX.length).replace(/^(.+)_\1__/, "$1: ");
  return words.replace(/_+/g, " ");
}
