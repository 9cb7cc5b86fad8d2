export { GroupScenes } from "./group-scenes.ts";
export { CharacterSceneMemoryService, sceneMemorySection } from "./scene-memory.ts";
export { pickSpeaker, type RosterEntry } from "./speaker-pick.ts";
