/** Whether the name of an environment variable says that it holds a key, a token or a password. */
export function isSecretVariable(name: string): boolean {
  return /(_API_KEY|_TOKEN|_SECRET|PASSWORD)$/i.test(name);
}
