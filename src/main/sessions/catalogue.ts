import { isVisible, type SessionLists, type SessionRecord } from "./session-record.ts";

/** Every conversation of every workspace, in display order, and which one the window shows. */
export class SessionCatalogue {
  lists: SessionLists = new Map();
  /** The lists of workspaces that are not known. They are stored with the others, and nobody finds them. */
  readonly withoutWorkspace: SessionLists = new Map();
  activeSessionId: string | null = null;
  /**
   * Conversations that were taken out on purpose since the index was last written. The save guard tells by
   * them a catalogue that shrank from one that failed to load.
   */
  readonly removedIds = new Set<string>();

  all(): SessionRecord[] {
    return [...this.lists.values()].flat();
  }

  /** Those without a workspace included. */
  allStored(): SessionRecord[] {
    return [...this.lists.values(), ...this.withoutWorkspace.values()].flat();
  }

  /** Gives the way back to the lists, the active conversation and the fields of one record as they are now. */
  remember(session?: SessionRecord): () => void {
    const lists = new Map([...this.lists].map(([projectId, list]) => [projectId, [...list]]));
    const { activeSessionId } = this;
    const fields = { ...session };
    return () => {
      this.lists = lists;
      this.activeSessionId = activeSessionId;
      if (!session) return;
      for (const field of Object.keys(session)) if (!(field in fields)) delete session[field];
      Object.assign(session, fields);
    };
  }

  find(sessionId: unknown): SessionRecord | null {
    for (const list of this.lists.values()) {
      const session = list.find(({ id }) => id === sessionId);
      if (session) return session;
    }
    return null;
  }

  /** The workspace's own list, made when it has none. */
  listOf(projectId: string): SessionRecord[] {
    let list = this.lists.get(projectId);
    if (!list) {
      list = [];
      this.lists.set(projectId, list);
    }
    return list;
  }

  visibleIn(projectId: string): SessionRecord[] {
    return this.listOf(projectId).filter(isVisible);
  }

  add(session: SessionRecord): void {
    this.listOf(session.projectId).push(session);
  }

  /** Takes one conversation out. When it was the active one, the nearest visible one before it takes over. */
  remove(session: SessionRecord): void {
    for (const list of this.lists.values()) {
      const index = list.indexOf(session);
      if (index < 0) continue;
      list.splice(index, 1);
      this.removedIds.add(session.id);
      if (this.activeSessionId === session.id) {
        const next = list.slice(0, index).findLast(isVisible) ?? list.slice(index).find(isVisible);
        this.activeSessionId = next?.id ?? null;
      }
      return;
    }
  }

  /** Takes a workspace out with all its conversations, and gives them. */
  removeProject(projectId: string): SessionRecord[] {
    const removed = this.lists.get(projectId) ?? [];
    this.lists.delete(projectId);
    for (const { id } of removed) {
      this.removedIds.add(id);
      if (this.activeSessionId === id) this.activeSessionId = null;
    }
    return removed;
  }
}
