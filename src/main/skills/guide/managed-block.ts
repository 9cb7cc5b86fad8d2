const AGENT_GUIDE_MANAGED_BEGIN = "<!-- TOVIX_AGENT_GUIDE:BEGIN -->";
const AGENT_GUIDE_MANAGED_END = "<!-- TOVIX_AGENT_GUIDE:END -->";

/** Puts the generated guide between its markers. What the user wrote around them, or without them, stays. */
export function mergeManagedAgentGuide(existing: string, generated: string): string {
  // A skill's description could hold the end marker, and the rest of the block would then count as the user's.
  const own = generated.trim().replaceAll("<!-- TOVIX_AGENT_GUIDE:", "<!- - TOVIX_AGENT_GUIDE:");
  const block = `${AGENT_GUIDE_MANAGED_BEGIN}\n${own}\n${AGENT_GUIDE_MANAGED_END}\n`;
  const begin = existing.indexOf(AGENT_GUIDE_MANAGED_BEGIN);
  const end = begin < 0 ? -1 : existing.indexOf(AGENT_GUIDE_MANAGED_END, begin);
  if (end >= 0) {
    const after = existing.slice(end + AGENT_GUIDE_MANAGED_END.length).replace(/^\n+/, "");
    return existing.slice(0, begin) + block + after;
  }
  const kept = existing.trim();
  if (!kept || kept === generated.trim()) return block;
  return `${block}\n## Preserved User Guide Content\n\n${kept}\n`;
}
