/**
 * With a profile that seems older than itself, LibreOffice first tests its graphics, which takes most of a run.
 * Where a workbook names no language, it looks for the letters that a font lacks among those of Hindi, and draws boxes
 * over Arabic words with Arabic digits beside them.
 */
const SETTINGS = `<?xml version="1.0"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Setup/Product"><prop oor:name="ooSetupLastVersion" oor:op="fuse"><value>999.0</value></prop></item>
<item oor:path="/org.openoffice.Office.Linguistic/General"><prop oor:name="DefaultLocale_CTL" oor:op="fuse"><value>ar-SA</value></prop></item>
</oor:items>`;

/** What names LibreOffice's build, beside its program on Linux, on Windows and on macOS. */
export const OFFICE_VERSION_FILES = ["versionrc", "version.ini", "../Resources/versionrc"];

/**
 * The files of a new profile for LibreOffice, by their place in it. With a profile that names another build or none, it
 * begins anew once it has set up its extensions, which takes seconds and fails when it cannot listen a second time.
 */
export function officeProfile(versionFile: string): [place: string, text: string][] {
  const [, build] = /^buildid=(.*\S)/m.exec(versionFile) ?? [];
  return [
    ["user/registrymodifications.xcu", SETTINGS],
    ...(build ? [["user/extensions/buildid", build] satisfies [string, string]] : []),
  ];
}
