import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { passwordsIn, passwordTextOf } from "./index.ts";

test.each([
  ["Kennwort ist 4711.", "4711"],
  ["Der Kontoauszug (Passwort:Sommer-24!) liegt im Ordner", "Sommer-24!"],
  ["It opens with “blue cat 7”, as always", "blue cat 7"],
  ["Das Kennwort: blaue Katze 7", "blaue Katze 7"],
  ["密码是abc123，谢谢", "abc123"],
  ["再弄份带密码的总表给镇里，密码青石沟2027，别把那页带上", "青石沟2027"],
  ["总表加密码青石沟2027发给镇里", "青石沟2027"],
  ["パスワードは青い猫です。「青い猫」", "青い猫"],
  [`密码青石沟，谢谢\n${"发出选票606张，都收回来了。\n".repeat(15)}`, "青石沟"],
  ["كلمة المرور هي سلام٧", "سلام٧"],
  ["Use `k!9(x)_`.", "k!9(x)_"],
  ["Das Kennwort ist mein Geburtsdatum, der 14.3.1958", "14031958"],
  ["It is my birthday, 14/03/58.", "140358"],
  [`Kennwort 0815\n${"word ".repeat(50)}`, "0815"],
])("%s", (text, password) => {
  expect(passwordsIn(text)).toContain(password);
});

const MEETING = "会是2027年1月3号下午2点开的，到了16个人，修路还差8500块，先从3组的25户收，每户340块。";
const TABLE = "Room\t12\t340\nRoom\t14\t355\nRoom\t15\t360\nRoom\t17\t410\nRoom\t18\t425\nRoom\t21\t430\n";

test.each([
  ["给困难户补助表加个锁，密码就用上河2027，别人打不开就行", MEETING, "上河2027"],
  ["加个密码\n青石沟", MEETING, "青石沟"],
  ["Lock it with a password. Take blue cat", TABLE, "blue cat"],
  ["It opens with Sommer24", TABLE, "Sommer24"],
])(
  "%s: found within two seconds, though numbers follow and a workbook takes long for each try",
  (said, later, password) => {
    expect(passwordsIn(`${said}\n${later}\n现在合计多少？`, 20)).toContain(password);
  },
);

test.each([
  ["on its line", ["Lock the copy with a password. Take blue cat"], "blue cat"],
  ["in the next message", ["给总表加个密码", "青石沟"], "青石沟"],
])(
  "a password that stands %s is found behind all that a long conversation says later",
  (_, said, password) => {
    const later = Array.from({ length: 3000 }, (_, index) => `Trip ${index} was late again.`);
    const text = passwordTextOf([...said, ...later, "Open it"]);
    expect(text.length).toBeLessThanOrEqual(20_000);
    expect(passwordsIn(text)).toContain(password);
    expect(text).toMatch(/Trip 2999 was late again\.\nOpen it$/);
  },
);

test("a program starts with whatever somebody has pasted into a message", () => {
  const env = { TOLD: passwordTextOf(["P\0a\0i\0d\0", "Open it with Nada2027"]) };
  const args = ["-e", "process.stdout.write(process.env.TOLD)"];
  expect(execFileSync(process.execPath, args, { env, encoding: "utf8" })).toBe("Paid\nOpen it with Nada2027");
});
