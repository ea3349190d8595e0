import { Bare, get, type Route } from './routes';

/** Stands in for the captcha vendor's script: shows a box to tick, and a button to close it. */
export const captchaRoutes: readonly Route[] = [get('/captcha.js', {}, () => new Bare(script))];

const script = `
globalThis.TencentCaptcha = class {
  constructor(appId, report) {
    Object.assign(this, { appId, report });
  }
  show() {
    document.body.innerHTML =
      '<form style="font:16px sans-serif;display:grid;gap:16px;padding:24px">' +
      '<label style="padding:12px 0"><input type="checkbox" style="width:20px;height:20px"> I am not a robot</label>' +
      '<button type="button" style="height:44px">Close</button></form>';
    const answer = (ret) => this.report({ ret, ticket: ret ? '' : 'stand-in', randstr: ret ? '' : '@' + Math.random() });
    document.querySelector('input').onchange = () => answer(0);
    document.querySelector('button').onclick = () => answer(2);
  }
};
`;
