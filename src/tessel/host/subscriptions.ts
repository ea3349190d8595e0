/*
 * Opens channels to the host's location and motion sensor modules and hands each reading, parsed
 * from JSON, to a single listener. The plugin functions return a subscription per call, except
 * `getLocation`, which makes one request. Loading the module also defines two page elements, which
 * start the same subscriptions and turn their readings into DOM events.
 */
import { defineElement } from './elements';
import type { BasePlugin } from './module-client';
import { asks, pluginOf, read, type Query } from './module-client';

/** A subscription to the readings of a sensor. */
export interface ChannelSubscription {
  /** Sets the listener for readings, and replaces an earlier one. */
  listen(listener: (reading: unknown) => void): void;
  stop(): void;
}

async function subscribe(plugin: BasePlugin, path: string, search: Query): Promise<ChannelSubscription> {
  const channel = await plugin.buildChannel(path, { search });
  return {
    listen(listener) {
      channel.onmessage = async ({ data }: MessageEvent<string | Blob>) => {
        const text = typeof data === 'string' ? data : await data.text();
        try {
          listener(JSON.parse(text));
        } catch (error) {
          // Reached when the text is not JSON, but also when the listener itself throws. Either
          // way only this reading is lost, and the channel stays open for the next one.
          console.warn(error);
        }
      };
    },
    stop: () => channel.close(),
  };
}

export interface LocationOptions {
  readonly precise?: boolean;
  readonly minDistance?: number;
}

export const GeolocationPlugin = pluginOf('geolocation.sys.tessel', {
  getLocation: asks('/location', read.object),
  createLocation:
    (plugin) =>
    ({ precise, minDistance }: LocationOptions = {}) =>
      subscribe(plugin, '/location', { precise, minDistance }),
});

/**
 * The path is fixed here and the rate at the call: `startGyroscope(30)` opens `/observe/gyroscope`
 * with an `fps` of 30.
 */
const sensor = (path: string) => (plugin: BasePlugin) => (fps?: number) =>
  subscribe(plugin, `/observe/${path}`, { fps });

export const MotionSensorsPlugin = pluginOf('motion-sensors.sys.tessel', {
  startAccelerometer: sensor('accelerometer'),
  startGyroscope: sensor('gyroscope'),
});

/** Makes a page element dispatch each reading as an event, until the caller sets another listener with `listen`. */
const reporting =
  <Options>(
    element: HTMLElement,
    event: string,
    start: (options?: Options) => Promise<ChannelSubscription>,
  ) =>
  async (options?: Options): Promise<ChannelSubscription> => {
    const subscription = await start(options);
    // A `CustomEvent` does not bubble by default, so page code has to listen on the element itself
    // and finds the reading in `detail`.
    subscription.listen((detail) => element.dispatchEvent(new CustomEvent(event, { detail })));
    return subscription;
  };

defineElement('tessel-geolocation', (element) => ({
  getLocation: GeolocationPlugin.getLocation,
  createLocation: reporting(element, 'location', GeolocationPlugin.createLocation),
}));
defineElement('tessel-motion-sensors', (element) => ({
  startAccelerometer: reporting(element, 'readAccelerometer', MotionSensorsPlugin.startAccelerometer),
  startGyroscope: reporting(element, 'readGyroscope', MotionSensorsPlugin.startGyroscope),
}));
