import { spawn } from 'node:child_process';

/** Runs a shell command, with its output in this terminal. Rejects if the command fails. */
export function command(line: string, env: Record<string, string> = {}, cwd = '.'): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(line, { shell: true, cwd, stdio: 'inherit', env: { ...process.env, ...env } });
    child.on('error', reject);
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`"${line}" ended with ${code}`))));
  });
}
