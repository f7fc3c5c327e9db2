import { expect, test } from "vitest";
import { externalTarget, isAppUrl } from "./index.ts";

const packaged = { indexUrl: "http://kestrilon.localhost/index.html", devOrigin: null };
const development = { ...packaged, devOrigin: "http://localhost:5173" };

test.each([
  ["http://kestrilon.localhost/index.html?a=b#/workspace", packaged, true],
  ["http://kestrilon.localhost/%69ndex.html", packaged, true],
  ["http://kestrilon.localhost/other.html", packaged, false],
  ["http://kestrilon.localhost/index.html%", packaged, false],
  ["http://kestrilon.localhost.example.org/index.html", packaged, false],
  ["https://kestrilon.localhost/index.html", packaged, false],
  ["http://localhost:5173/any/path", development, true],
  ["http://localhost:5173/any/path", packaged, false],
  ["blob:http://localhost:5173/1", development, false],
  ["no address", packaged, false],
])("%s is the program's page: %#", (address, pages, expected) => {
  expect(isAppUrl(address, pages)).toBe(expected);
});

test.each([
  ["HTTPS://Example.org", "https://example.org/"],
  ["http://example.org/a b", "http://example.org/a%20b"],
  ["mailto:someone@example.org", null],
  ["file:///etc/passwd", null],
  ["javascript:alert(1)", null],
  ["example.org", null],
])("%s opens outside as %s", (address, expected) => {
  expect(externalTarget(address)).toBe(expected);
});
