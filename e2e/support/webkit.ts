import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** The key under which WebDriver returns an element's id. */
const ELEMENT = 'element-6066-11e4-a52e-4f735466cecf';

/**
 * A page in WebKit, the engine of Safari and of iPhones, driven by plain WebDriver on an invisible screen. Clicks and
 * typing are repeated until they succeed, for about a minute.
 */
export class WebKitPage {
  private constructor(
    private readonly session: string,
    private readonly programs: readonly ChildProcess[],
  ) {}

  static async open(): Promise<WebKitPage> {
    const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '800x900x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const [display] = (await once(screen.stdio[3]!, 'data')) as [Buffer];
    const port = await freePort();
    const driver = spawn('WebKitWebDriver', [`--port=${port}`], {
      env: { ...process.env, DISPLAY: `:${String(display).trim()}` },
      stdio: 'ignore',
    });
    const programs = [driver, screen];
    const driverUrl = `http://127.0.0.1:${port}`;
    try {
      await retry(() => ask('GET', `${driverUrl}/status`));
      const { sessionId } = (await ask('POST', `${driverUrl}/session`, { capabilities: {} })) as {
        sessionId: string;
      };
      const page = new WebKitPage(`${driverUrl}/session/${sessionId}`, programs);
      await page.ask('window/rect', { x: 0, y: 0, width: 390, height: 844 });
      return page;
    } catch (error) {
      for (const program of programs) program.kill();
      throw error;
    }
  }

  async close(): Promise<void> {
    // Ends the browser, which would otherwise outlive the driver.
    await ask('DELETE', this.session).catch(() => undefined);
    for (const program of this.programs) program.kill();
  }

  goTo(url: string): Promise<unknown> {
    return this.ask('url', { url });
  }

  reload(): Promise<unknown> {
    return this.ask('refresh', {});
  }

  /**
   * Clicks a visible element with the text, by default the first. Repeats the click if something in front has caught
   * it.
   */
  async click(selector: string, text = '', place = 0): Promise<void> {
    await this.retry(async () => {
      const element = await this.find(selector, text, place);
      const listen = `isHit = false; arguments[0].addEventListener('click', () => (isHit = true), { once: true })`;
      await this.run(listen, { [ELEMENT]: element });
      await this.ask(`element/${element}/click`, {});
      // The event may take a moment. A page that the click has opened does not have the variable.
      await retry(async () => {
        if (await this.run('return globalThis.isHit === false')) throw new Error(`"${selector}" was not hit`);
      }, 3_000);
    });
  }

  /** Types into one of the visible fields, given by its position. */
  async type(selector: string, value: string, place = 0): Promise<void> {
    await this.retry(async () => {
      const element = await this.find(selector, '', place);
      await this.ask(`element/${element}/clear`, {});
      await this.ask(`element/${element}/value`, { text: value });
    });
  }

  async see(selector: string, text = ''): Promise<void> {
    await this.retry(() => this.find(selector, text));
  }

  run(script: string, ...args: readonly unknown[]): Promise<unknown> {
    return this.ask('execute/sync', { script, args });
  }

  private async find(selector: string, text = '', place = 0): Promise<string> {
    const script = `const [selector, text, place] = arguments;
      return Array.from(document.querySelectorAll(selector)).filter((element) =>
        element.checkVisibility() && !element.closest('[inert]') && element.textContent.includes(text))[place]`;
    const found = (await this.run(script, selector, text, place)) as { [ELEMENT]: string } | null;
    if (!found) throw new Error(`"${selector}" with "${text}" is not there`);
    return found[ELEMENT];
  }

  /** Repeats an action until it succeeds, for about a minute. The final error contains the page's text. */
  private async retry(action: () => Promise<unknown>): Promise<void> {
    await retry(action).catch(async (error: unknown) => {
      throw new Error(
        `${String(error)}\nThe page:\n${String(await this.run('return document.body.innerText'))}`,
      );
    });
  }

  private ask(command: string, content: object): Promise<unknown> {
    return ask('POST', `${this.session}/${command}`, content);
  }
}

async function retry(action: () => Promise<unknown>, longest = 60_000): Promise<void> {
  for (const deadline = Date.now() + longest; ;) {
    try {
      await action();
      return;
    } catch (error) {
      if (Date.now() > deadline) throw error;
      await sleep(100);
    }
  }
}

async function ask(method: string, url: string, content?: object): Promise<unknown> {
  const reply = await fetch(url, { method, body: content && JSON.stringify(content) });
  const { value } = (await reply.json()) as { value: { error?: string; message?: string } | null };
  if (!reply.ok) throw new Error(`${value?.error}: ${value?.message}`);
  return value;
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}
