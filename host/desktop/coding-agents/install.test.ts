import {
  appendFileSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { AGENT_PROGRAMS, computerEnv, replaceCommand, type CodingAgent } from "#test/computer";
import { installExternalCli } from "./install.ts";

const name = "kestrilon-0a1b2c3d";
const url = "http://127.0.0.1:47635/mcp";
const tokenOf = (digit: string) => `qz_ext_${digit.repeat(64)}`;
const FILES = { claude: ".claude.json", codex: ".codex/config.toml" };

function computerWith(client: CodingAgent) {
  const home = mkdtempSync(join(tmpdir(), "kestrilon-install-"));
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  const nowhere = "http://127.0.0.1:9";
  const env = computerEnv(home, { origin: nowhere, baseUrl: nowhere }, [client]);
  const file = join(home, FILES[client]);
  return {
    home,
    file,
    configuration: () => readFileSync(file, "utf8"),
    /** Answers with the code of the failure, if any. */
    install: (digit: string) =>
      installExternalCli({ client, name, url, token: tokenOf(digit) }, home, env).catch(
        ({ code }: { code: string }) => code,
      ),
  };
}

test.each(["claude", "codex"] as const)(
  "%s gets a connection and a new token for it, but a user's own entry stays",
  async (client) => {
    const { install, configuration, file } = computerWith(client);
    expect(await install("1")).toBeUndefined();
    expect(configuration()).toContain(url);
    expect(await install("2")).toBeUndefined();
    expect(configuration().match(/Bearer \w+/g)).toEqual([`Bearer ${tokenOf("2")}`]);

    const ours = configuration();
    for (const own of [ours.replace(tokenOf("2"), "mine"), ours.replace("47635", "8080")]) {
      writeFileSync(file, own);
      expect(await install("3")).toBe("external_config_conflict");
      expect(configuration()).toBe(own);
    }
  },
);

test("a Codex entry from the set-up by hand is taken over with its other settings", async () => {
  const { install, configuration, file } = computerWith("codex");
  const variable = 'bearer_token_env_var = "KESTRILON_MCP_0A1B2C3D"';
  appendFileSync(file, `[mcp_servers.${name}]\nurl = "${url}"\n${variable}\nenabled = false\n`);
  expect(await install("1")).toBeUndefined();
  expect(configuration()).toContain(tokenOf("1"));
  expect(configuration()).toContain("enabled = false\n");
  expect(configuration()).not.toContain("KESTRILON_MCP");
});

test("a Codex configuration that changes during the installation is not overwritten", async () => {
  const { install, configuration, file, home } = computerWith("codex");
  const meddle = `case "$line" in *value/write*) echo "[notice]\nhide_full_access_warning = true" >> "${file}";; esac`;
  const between = `while read -r line; do ${meddle}; printf '%s\\n' "$line"; done`;
  const real = `"${AGENT_PROGRAMS.codex}" "$@"`;
  replaceCommand(home, "codex", `[ "$1" = app-server ] || exec ${real}\n${between} | ${real}`);
  expect(await install("1")).toBe("external_config_conflict");
  expect(configuration()).not.toContain(name);
});

test("a Codex configuration that can't be written is reported as that", async () => {
  const { install, file } = computerWith("codex");
  // Not even root can make a file there.
  rmSync(file);
  symlinkSync("/proc/config.toml", file);
  expect(await install("1")).toBe("external_config_permission");
});

test.each([
  ["EACCES: open .claude.json", "external_config_permission"],
  ["Something broke", "external_install_failed"],
])("when Claude Code says %j of the new token, the old entry is back", async (said, code) => {
  const { install, configuration, home } = computerWith("claude");
  await install("1");
  const refuse = `input=$(cat); case "$*$input" in *${tokenOf("2")}*) echo "${said}" >&2; exit 1;; esac`;
  const real = `printf %s "$input" | "${AGENT_PROGRAMS.claude}" "$@"`;
  replaceCommand(home, "claude", `${refuse}\n${real}`);
  expect(await install("2")).toBe(code);
  expect(configuration()).toContain(tokenOf("1"));
});

test("Claude Code gets the token where no other user can read it, unless it is too old for that", async () => {
  const { install, configuration, home } = computerWith("claude");
  const seen = join(home, "seen");
  const real = `echo "$*" >> "${seen}"\nexec "${AGENT_PROGRAMS.claude}" "$@"`;
  replaceCommand(home, "claude", real);
  expect(await install("1")).toBeUndefined();
  expect(readFileSync(seen, "utf8")).not.toContain("qz_ext_");
  replaceCommand(home, "claude", `case "$*" in *add-json*) exit 1;; esac\n${real}`);
  expect(await install("2")).toBeUndefined();
  expect(configuration()).toContain(tokenOf("2"));
});

test("a client that is not installed is reported as missing", async () => {
  const { install, home } = computerWith("claude");
  rmSync(join(home, ".bin/claude"));
  expect(await install("1")).toBe("external_cli_missing");
});
