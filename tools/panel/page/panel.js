// Shows the radios that GET /radios lists, and works them with POST /radios/ID.

const COLUMNS = 128, ROWS = 60;
const ASK_AGAIN_MS = 50;
const ASK_LOST_SERVER_MS = 500;
const REPEAT_DOWN_MS = 500;  // the server lets go of a key that it hears no more of
const SILENT_FOR_MS = 1000;
const LOST_AFTER_MS = 1500;  // a server that was killed is back sooner
const BEEP_MS = 300;         // an alert that is no longer belongs to a key
const DIAL_SETTLES_MS = 400;  // so long a turned dial shows the hand's position, not the radio's
const CONTRAST = {lowest: 23, usual: 31, highest: 53};

const KEYBOARD = {
  ' ': 'talk', Enter: 'right', Backspace: 'left', ArrowUp: 'up', ArrowDown: 'down',
  '*': 'star', '#': 'hash', F1: 'f1', F2: 'f2', F3: 'f3', F4: 'f4', e: 'emergency', E: 'emergency',
  ...Object.fromEntries([...'0123456789'].map(digit => [digit, digit])),
};
const DIALS = {
  knob: {step: 5, dragPixels: 6, limit: value => Math.min(100, Math.max(0, value))},
  selector: {step: 1, dragPixels: 16, limit: value => (value + 159) % 16 + 1},
};

const radios = new Map();  // by id
const holds = new Map();   // by finger or keyboard key: {radio, key}
let inHand = null;
let answeredAt = 0;

function setText(element, text) {
  if (element.textContent !== text) element.textContent = text;
}

function titleOf(name) {
  return /^radio/i.test(name) ? name[0].toUpperCase() + name.slice(1) : `Radio ${name}`;
}

// --- Working a radio

// One after the other, so that a release never overtakes its press.
function send(radio, command) {
  radio.sent = radio.sent
    .then(() => fetch(`/radios/${radio.id}`, {method: 'POST', body: command, keepalive: true}))
    .then(answer => answer.text())
    .catch(() => {});  // the next question for the radios finds out why
}

function takeInHand(radio) {
  inHand?.element.classList.remove('in-hand');
  inHand = radio;
  radio.element.classList.add('in-hand');
  setText(document.getElementById('holder'), `works ${radio.title}`);
}

function press(holder, radio, key) {
  if (holds.has(holder)) return;
  holds.set(holder, {radio, key});
  radio.find(`[data-key="${key}"]`).classList.add('down');
  send(radio, `key ${key} down`);
}

function release(holder) {
  if (!holds.has(holder)) return;
  const {radio, key} = holds.get(holder);
  holds.delete(holder);
  if ([...holds.values()].some(other => other.radio === radio && other.key === key)) return;
  radio.find(`[data-key="${key}"]`).classList.remove('down');
  send(radio, `key ${key} up`);
}

function releaseAll() {
  for (const holder of holds.keys()) release(holder);
}

function turn(radio, name, steps) {
  const dial = radio.dials[name];
  const value = DIALS[name].limit(dial.value + steps * DIALS[name].step);
  if (value === dial.value) return;
  dial.turnedAt = performance.now();
  showDial(dial, value);
  send(radio, `${name} ${value}`);
}

function connectKey(radio, button) {
  const key = button.dataset.key;
  button.onpointerdown = event => {
    if (event.button !== 0) return;
    button.setPointerCapture(event.pointerId);
    press(event.pointerId, radio, key);
  };
  button.onpointerup = button.onpointercancel = event => release(event.pointerId);
  button.oncontextmenu = event => event.preventDefault();  // a long touch is a held key
  button.onclick = event => {
    if (event.detail === 0) send(radio, `key ${key}`);  // by a screen reader, or Tab and Enter
  };
}

function connectDial(radio, element) {
  const name = element.dataset.dial;
  const reach = event => event.clientX - event.clientY;  // to the right or up is more
  let dragged = 0;
  radio.dials[name] = {name, element, value: 0, turnedAt: -Infinity};
  element.onpointerdown = event => {
    element.setPointerCapture(event.pointerId);
    dragged = reach(event);
  };
  element.onpointermove = event => {
    if (!element.hasPointerCapture(event.pointerId)) return;
    const steps = Math.trunc((reach(event) - dragged) / DIALS[name].dragPixels);
    dragged += steps * DIALS[name].dragPixels;
    for (let i = 0; i < Math.abs(steps); i++) turn(radio, name, Math.sign(steps));
  };
  element.onwheel = event => {
    event.preventDefault();
    turn(radio, name, -Math.sign(event.deltaY));
  };
  element.onkeydown = event => {
    const steps = {ArrowUp: 1, ArrowRight: 1, ArrowDown: -1, ArrowLeft: -1}[event.key];
    if (!steps) return;
    event.preventDefault();
    event.stopPropagation();
    turn(radio, name, steps);
  };
}

function createRadio({id, name}) {
  const element = document.getElementById('radio').content.firstElementChild.cloneNode(true);
  const find = selector => element.querySelector(selector);
  const radio = {id, title: titleOf(name), element, find, dials: {}, sent: Promise.resolve()};
  element.dataset.radio = id;
  element.setAttribute('aria-label', radio.title);
  find('.name').textContent = find('.name').title = radio.title;
  element.onpointerdown = () => takeInHand(radio);
  element.onmousedown = event => {  // a clicked key takes no focus: Enter stays the soft key
    if (!event.target.closest('button')) return;
    event.preventDefault();
    document.activeElement.blur();
  };
  element.querySelectorAll('[data-key]').forEach(button => connectKey(radio, button));
  element.querySelectorAll('[data-dial]').forEach(dial => connectDial(radio, dial));
  find('.power').onclick = () => send(radio, `ignition ${radio.ignition ? 'off' : 'on'}`);
  return radio;
}

// --- Showing it

function showDial(dial, value) {
  dial.value = value;
  dial.element.setAttribute('aria-valuenow', value);
  if (dial.name === 'selector') {
    dial.element.style.setProperty('--ridges', `${value * 0.3}rem`);
    setText(dial.element.firstElementChild, String(value));
  } else {
    dial.element.style.setProperty('--ridges', `${value * 0.05}rem`);
    dial.element.style.setProperty('--mark', Math.sin((value - 50) / 40));
  }
}

function showPixels(radio, pixels) {
  if (pixels === radio.pixels) return;
  radio.pixels = pixels;
  const image = new ImageData(COLUMNS, ROWS);
  for (let i = 0; i < pixels.length * 4; i++) {
    if (parseInt(pixels[i >> 2], 16) & 8 >> i % 4) image.data.set([12, 28, 20, 255], i * 4);
  }
  radio.find('canvas').getContext('2d').putImageData(image, 0, 0);
}

// Too little fades the dots, too much darkens the ground.
function showContrast(radio, contrast) {
  const {lowest, usual, highest} = CONTRAST;
  const style = radio.find('.glass').style;
  style.setProperty('--density', Math.min(1, 0.3 + 0.65 * (contrast - lowest) / (usual - lowest)));
  style.setProperty('--haze', Math.max(0, 0.55 * (contrast - usual) / (highest - usual)));
}

function showAudio(radio, audio) {
  const now = performance.now();
  if (!audio.endsWith('an alert')) radio.withoutAlertAt = now;
  else if (now - radio.withoutAlertAt < BEEP_MS) return;
  radio.element.classList.toggle('sounds', audio.startsWith('speaker open'));
  setText(radio.find('.audio'), audio);
}

function whyDark(state) {
  if (!state.running) return 'Restarting…';
  if (state.leds[0] || state.backlight || /[^0]/.test(state.pixels)) return '';
  return state.ignition ? 'Off' : 'Switched off';
}

function show(radio, state) {
  // On a busy machine a radio misses an answer now and then.
  if (state.running) radio.answeredAt = performance.now();
  if (!state.running && performance.now() - radio.answeredAt < SILENT_FOR_MS) return;
  const notice = whyDark(state);
  const classes = radio.element.classList;
  classes.toggle('dark', notice !== '');
  classes.toggle('lit', state.backlight);
  classes.toggle('led-a', state.leds[0]);
  classes.toggle('led-b', state.leds[1]);
  showAudio(radio, state.speaker);
  setText(radio.find('.notice'), notice);
  setText(radio.find('.spoken'), state.text);
  showPixels(radio, state.pixels);
  if (!state.running) return;
  showContrast(radio, state.contrast);
  radio.ignition = state.ignition;
  radio.find('.power').setAttribute('aria-pressed', state.ignition);
  for (const dial of Object.values(radio.dials)) {
    if (performance.now() - dial.turnedAt > DIAL_SETTLES_MS) showDial(dial, state[dial.name]);
  }
}

// What one types for the next radio: a letter and a number that no other has. One without an air
// hears nobody, so there it takes two.
function showHowToAdd(states) {
  const {air} = states[0];
  const nameOf = unit => String.fromCharCode(96 + unit);
  const lineFor = unit => `./radio run --air ${air || 'demo'}${air.length > 4 ? ' \\\n   ' : ''} ` +
    `--state ${nameOf(unit)} --unit ${unit}`;
  let unit = states.length + 1;
  while (states.some(state => state.name === nameOf(unit))) unit++;
  setText(document.getElementById('more'),
    air ? 'Type in another terminal:' : 'This one is alone. These hear each other:');
  setText(document.getElementById('command'), air ? lineFor(unit) : `${lineFor(1)}\n${lineFor(2)}`);
}

function showAll(states) {
  const own = states[0].id;  // whose address this page has
  states.sort((one, other) => one.name.localeCompare(other.name, undefined, {numeric: true}));
  for (const [id, radio] of radios) {
    if (states.some(state => state.id === id)) continue;
    radio.element.remove();
    radios.delete(id);
  }
  const row = document.getElementById('radios');
  states.forEach((state, place) => {
    if (!radios.has(state.id)) radios.set(state.id, createRadio(state));
    const radio = radios.get(state.id);
    if (row.children[place] !== radio.element) row.insertBefore(radio.element, row.children[place] ?? null);
    show(radio, state);
  });
  if (!radios.has(inHand?.id)) takeInHand(radios.get(own));
  setText(document.getElementById('server'), radios.get(own).title);
  document.documentElement.classList.toggle('few', states.length <= 2);
  showHowToAdd(states);
}

async function follow() {
  const states = await fetch('/radios').then(answer => answer.json()).catch(() => null);
  setTimeout(follow, states ? ASK_AGAIN_MS : ASK_LOST_SERVER_MS);
  if (states) {
    answeredAt = performance.now();
    showAll(states);
  }
  document.getElementById('lost').hidden = performance.now() - answeredAt < LOST_AFTER_MS;
  document.documentElement.classList.remove('waiting');
}

// --- The keyboard

addEventListener('keydown', event => {
  const key = KEYBOARD[event.key];
  if (!key || !inHand || event.ctrlKey || event.metaKey) return;
  if (event.key === 'Enter' && event.target.closest('button')) return;
  if (event.target.closest('summary')) return;
  event.preventDefault();
  if (!event.repeat) press(event.code, inHand, key);
});
addEventListener('keyup', event => {
  if (holds.has(event.code)) event.preventDefault();
  release(event.code);
});
addEventListener('blur', releaseAll);
addEventListener('pagehide', releaseAll);

// Beside the radios the help is always open; above them, on a telephone, only when asked for.
const wide = matchMedia('(min-width: 720px)');
const placeHelp = () => { document.querySelector('details').open = wide.matches; };
wide.onchange = placeHelp;
placeHelp();

setInterval(() => holds.forEach(({radio, key}) => send(radio, `key ${key} down`)), REPEAT_DOWN_MS);
follow();
