/** What the shell asks of the Tessel platform. Its messages live a floor higher, and are provided under this class. */
export abstract class TesselAppBridge {
  abstract appMaximize(): Promise<void>;
  /** Whether the platform will install the version at that address. */
  abstract appVersionUpdate(url: string): Promise<boolean>;
  /** Whether the platform takes the language over; the app has it after a restart. */
  abstract setLang(language: string): Promise<boolean>;
  abstract restart(): Promise<void>;
}
