import { spawn } from 'node:child_process';

/** Runs a command of the project with our own streams; fails when it does. */
export function command(line: string, env: Record<string, string> = {}, cwd = '.'): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(line, { shell: true, cwd, stdio: 'inherit', env: { ...process.env, ...env } });
    child.on('error', reject);
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`"${line}" ended with ${code}`))));
  });
}
