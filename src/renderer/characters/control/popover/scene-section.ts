/*
 * Shows two settings of a group scene and stores what the user changes in them. `load` reads the
 * scene of the current conversation, keeps it and asks for a redraw; `draw` then gives the
 * template, or `nothing`, for the caller to place. A change is queued on the loaded scene and
 * counts as shown from then on, while the writes go out one after the other. Reads wait for these
 * writes, and a read that has been overtaken is thrown away.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { GroupScene } from "../../../../shared/channels/index.ts";
import { client, createLatest, t } from "../../../base/index.ts";
import type { ControlStore } from "../control-store.ts";
import { shownName } from "../words.ts";

type Settings = Pick<GroupScene, "replyStrategy" | "promptMode">;

const STRATEGIES: readonly Settings["replyStrategy"][] = ["natural", "manual", "list_order", "pooled"];
const MODES: readonly Settings["promptMode"][] = ["swap", "join"];
/**
 * Applied to the joined text, so the last remembered piece may be cut in the middle.
 */
const MEMORY_CHARS = 220;

interface LoadedScene {
  /**
   * Lets `draw` see whether the scene still belongs to the current conversation.
   */
  readonly sessionId: string;
  readonly participants: string;
  readonly memory: string;
  /**
   * What the last read or successful write left; a refused write does not touch it.
   */
  stored: Settings;
  /** What was changed and is not stored yet, oldest first. */
  readonly pending: Partial<Settings>[];
}

/** The settings of the conversation's group scene. Without a scene there is nothing to see. */
export interface SceneSection {
  load(): Promise<void>;
  draw(): TemplateResult | typeof nothing;
}

export function createSceneSectionController(control: ControlStore, redraw: () => void): SceneSection {
  const loads = createLatest();
  let loaded: LoadedScene | null = null;
  /** Each write sends both settings, so it waits for the answer to the one before. Reads wait too. */
  let writes = Promise.resolve();

  function edit(scene: LoadedScene, change: Partial<Settings>): void {
    // A read that is under way knows nothing of this change.
    loads.begin();
    // From stored `natural` and `swap`, picking `manual` and then `join` at once queues two
    // changes, and both are shown. The first write sends `manual` with `swap`, the second `manual`
    // with `join`.
    scene.pending.push(change);
    writes = writes.then(async () => {
      // Put together only when its turn comes, so that it includes what the write before has
      // stored. Built any earlier, it would send the old value of the other setting and undo that
      // write.
      const settings = { ...scene.stored, ...change };
      const answer = await client.characterWorlds.updateScene({ sessionId: scene.sessionId, ...settings });
      if (answer.ok) scene.stored = settings;
      // Writes run in the order of the pushes, so the oldest entry is this one. It goes on failure
      // as well, and the redraw then shows the stored value again.
      scene.pending.shift();
      redraw();
    });
  }

  return {
    async load() {
      // Taken before the wait, so that an edit or another load during it already outdates this
      // one.
      const isLatest = loads.begin();
      await writes;
      // Read after the wait, since the conversation may have changed meanwhile.
      const { sessionId, characterRevisionId } = control.state;
      const scene = sessionId ? await readScene(sessionId, characterRevisionId) : null;
      if (!isLatest()) return;
      loaded = scene;
      redraw();
    },
    draw() {
      const scene = loaded;
      // After a switch the old scene stays loaded until the new one arrives, and must not appear
      // in the wrong conversation.
      if (scene?.sessionId !== control.state.sessionId || !scene) return nothing;
      return drawScene(scene, (change) => edit(scene, change));
    },
  };
}

async function readScene(sessionId: string, revisionId: string | null): Promise<LoadedScene | null> {
  const answer = await client.characterWorlds.getScene(sessionId);
  if (!answer.ok || !answer.scene) return null;
  const { participants, replyStrategy, promptMode } = answer.scene;
  // Memory belongs to a character's revision; without one, or if the request fails, the scene is
  // shown with an empty memory.
  const remembered = revisionId ? await client.characterWorlds.getSceneMemory(sessionId, revisionId) : null;
  const memory = remembered?.ok ? remembered.memory.map(({ text }) => text).join(" | ") : "";
  return {
    sessionId,
    participants: participants.map(({ name }) => name).join(t("character.sceneSeparator")),
    memory: memory.slice(0, MEMORY_CHARS),
    stored: { replyStrategy, promptMode },
    pending: [],
  };
}

function drawScene(scene: LoadedScene, edit: (change: Partial<Settings>) => void): TemplateResult {
  // Later changes override earlier ones, and all override the stored values.
  const shown: Settings = Object.assign({}, scene.stored, ...scene.pending);
  return html`<section id="characterSceneSection" aria-labelledby="characterSceneHeading">
    <h3 id="characterSceneHeading">${t("character.sceneHeading")}</h3>
    <span>${t("character.sceneParticipants")}</span>
    <bdi id="characterSceneParticipants">${shownName(scene.participants)}</bdi>
    ${drawSelect("Strategy", STRATEGIES, shown.replyStrategy, (replyStrategy) => edit({ replyStrategy }))}
    ${drawSelect("Mode", MODES, shown.promptMode, (promptMode) => edit({ promptMode }))}
    <span>${t("character.sceneMemory")}</span>
    <bdi id="characterSceneMemory" title=${scene.memory || nothing}>${scene.memory || t("character.sceneNoMemory")}</bdi>
  </section>`;
}

/** A stored value that is not on offer is shown all the same. */
function drawSelect<Value extends string>(
  name: "Strategy" | "Mode",
  offered: readonly Value[],
  shown: Value,
  choose: (value: Value) => void,
): TemplateResult {
  const onChange = ({ target }: Event) => {
    // Searching the offered values gives the right type without a cast and ignores anything else.
    const chosen = offered.find((value) => target instanceof HTMLSelectElement && value === target.value);
    if (chosen) choose(chosen);
  };
  // `live` compares with the option as it is in the page, not with the value drawn last. If
  // `natural` is stored and a pick of `manual` is refused, the drawn value has not changed, and
  // without `live` the select would stay on `manual`.
  const drawOption = (value: Value) =>
    html`<option value=${value} .selected=${live(value === shown)} ?disabled=${!offered.includes(value)}
      >${t(`character.scene${name}.${value}`)}</option>`;
  // The set drops the shown value if it is offered already; otherwise it comes last, as a disabled
  // option.
  return html`<label for="characterScene${name}">${t(`character.scene${name}`)}</label>
    <div><select id="characterScene${name}" class="settings-select" @change=${onChange}>
      ${[...new Set([...offered, shown])].map(drawOption)}
    </select></div>`;
}
