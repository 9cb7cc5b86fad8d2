export * from "./launches.ts";
export { engineTempFolder, holdsForeignTempFiles, tempFolders } from "./machine.ts";
